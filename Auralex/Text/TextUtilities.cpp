#include "Auralex/Text/TextUtilities.h"

#include "Auralex/Models/Constants.h"
#include "Platform/System/Encoding.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <iterator>
#include <limits>

namespace auralex::TextUtilities {

float compressionRatio(const std::vector<int>& tokens) {
    if (tokens.empty()) return 0; // a window without tokens is acceptable
    return compressionRatio(
        std::string_view(reinterpret_cast<const char*>(tokens.data()), tokens.size() * sizeof(int)));
}

float compressionRatio(std::string_view text) {
    if (text.empty()) return std::numeric_limits<float>::infinity(); // an empty text, though, is unacceptable
    // The quickest compression is enough to detect a decoder that is stuck in a loop. A stronger one would
    // also find the phrases that people really repeat, so good text would be rejected.
    constexpr int quickest = 1;
    return static_cast<float>(text.size()) / static_cast<float>(platform::deflated(text, quickest).size());
}

std::vector<int> textTokens(std::span<const int> tokens, int specialTokenBegin) {
    std::vector<int> text;
    std::copy_if(tokens.begin(), tokens.end(), std::back_inserter(text),
                 [&](int token) { return token < specialTokenBegin; });
    return text;
}

std::string_view trimmingSpecialTokenCharacters(std::string_view text) {
    const auto begin = text.find_first_not_of(Constants::specialTokenCharacters);
    if (begin == std::string_view::npos) return {};
    return text.substr(begin, text.find_last_not_of(Constants::specialTokenCharacters) + 1 - begin);
}

std::string normalized(std::string_view text) {
    const std::string lower = platform::text::lowercased(text);
    std::string result;
    for (std::size_t position = 0; position < lower.size();) {
        char32_t c = platform::utf8::next(lower, position);
        if (c == '-') c = ' ';
        if (platform::codepoints::isPunctuation(c) || (c == ' ' && result.ends_with(' '))) continue;
        platform::utf8::append(result, c);
    }
    return std::string(platform::text::trimmed(result, platform::text::Space::blanksAndBreaks));
}

} // namespace auralex::TextUtilities
