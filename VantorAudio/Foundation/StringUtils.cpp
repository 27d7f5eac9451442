#include "VantorAudio/Foundation/StringUtils.h"

#include "Platform/Text/Characters.h"

namespace vantor::StringUtils {

int levenshteinDistance(std::string_view a, std::string_view b) {
    const auto left = platform::text::characters(a), right = platform::text::characters(b);
    return levenshteinDistance(std::span(left), std::span(right), platform::text::Equal{});
}

} // namespace vantor::StringUtils
