#include "LavenaCore/Calls/HallucinationFilter.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>

namespace lavena {

using namespace platform;

HallucinationFilter::HallucinationFilter(const std::vector<std::string>& given) {
    for (const std::string& phrase : given) phrases.push_back(normalize(phrase));
}

const std::vector<std::string>& HallucinationFilter::defaultPhrases() {
    static const std::vector<std::string> phrases{
        "Napisy stworzone przez społeczność Amara.org",
        "Napisy wykonane przez społeczność Amara.org",
        "Dziękuję za uwagę",
        "Dziękuję",
        "Dzięki za obejrzenie",
        "Thank you for watching",
        "Thanks for watching",
        "Thank you",
        "Subtitles by the Amara.org community",
    };
    return phrases;
}

bool HallucinationFilter::accepts(std::string_view text) const {
    const std::string normalized = normalize(text);
    const bool hasLetter = std::ranges::any_of(utf8::codePoints(normalized), [](char32_t codePoint) {
        return codepoints::isLetter(codePoint) || codepoints::isMark(codePoint);
    });
    return hasLetter && std::ranges::none_of(phrases, [&](const std::string& phrase) {
               return text::equal(phrase, normalized);
           });
}

std::string HallucinationFilter::normalize(std::string_view text) {
    const std::string lower = text::lowercased(text);
    std::string kept;
    for (std::size_t at = 0; at < lower.size();) {
        const std::size_t begin = at;
        const char32_t codePoint = utf8::next(lower, at);
        // A full stop may be inside a name, such as "Amara.org".
        if (codepoints::isAlphanumeric(codePoint) || codePoint == '.' || codePoint == ' ')
            kept.append(lower, begin, at - begin);
    }
    const std::size_t first = kept.find_first_not_of(" .");
    if (first == std::string::npos) return "";
    const std::string_view inner =
        std::string_view(kept).substr(first, kept.find_last_not_of(" .") + 1 - first);
    return text::joined(text::splitAtSpace(inner, text::Space::ascii), " ");
}

} // namespace lavena
