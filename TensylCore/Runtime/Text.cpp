#include "TensylCore/Runtime/Text.h"

#include "Platform/System/Files.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <cmath>

namespace tensyl {

namespace text = platform::text;

namespace {

constexpr std::string_view sentenceEnds[] = {".", "!", "?", "…", "。", "！", "？"};
constexpr std::string_view clauseMarks[] = {",", ";", ":", "-", "–"};
constexpr std::string_view closingMarks[] = {"\"", "'", "”", "’", ")", "]", "}", "»", "」"};

template<std::size_t size>
bool isOneOf(std::string_view character, const std::string_view (&set)[size]) {
    return std::find(std::begin(set), std::end(set), character) != std::end(set);
}

bool isWhiteSpace(std::string_view character) {
    return platform::codepoints::isWhiteSpace(platform::utf8::first(character));
}

bool isLineBreak(std::string_view character) {
    const char32_t first = platform::utf8::first(character);
    return (first >= 0x0A && first <= 0x0D) || first == 0x85 || first == 0x2028 || first == 0x2029;
}

bool looksFinished(std::string_view sentence) {
    const auto characters = text::characters(sentence);
    for (auto character = characters.rbegin(); character != characters.rend(); ++character) {
        if (isLineBreak(*character)) return true;
        if (!isWhiteSpace(*character) && !isOneOf(*character, closingMarks))
            return isOneOf(*character, sentenceEnds);
    }
    return false;
}

} // namespace

std::string_view trimmingFromEnd(std::string_view value, std::string_view character, int upTo) {
    for (; upTo > 0 && !value.empty() && text::equal(text::suffix(value, 1), character); --upTo)
        value = text::droppingLast(value, 1);
    return value;
}

std::string_view trimmingFromStart(std::string_view value, std::string_view character, int upTo) {
    for (; upTo > 0 && !value.empty() && text::equal(text::prefix(value, 1), character); --upTo)
        value = text::droppingFirst(value, 1);
    return value;
}

// Returns the text before the boundary.
std::optional<std::string_view>
lastNaturalBoundary(std::string_view value, std::size_t minTokenCount,
                    const std::function<std::vector<int>(std::string_view)>& encode) {
    const auto isLongEnough = [&](std::string_view beginning) {
        return encode(text::trimmed(beginning, text::Space::blanksAndBreaks)).size() >= minTokenCount;
    };
    // Returns the text up to the end of `piece`, which is a part of it.
    const auto upTo = [&](std::string_view piece) {
        return value.substr(0, std::size_t(piece.data() + piece.size() - value.data()));
    };

    const auto sentences = text::sentences(value);
    for (auto sentence = sentences.rbegin(); sentence != sentences.rend(); ++sentence) {
        // The last sentence may be incomplete.
        if (sentence == sentences.rbegin() && !looksFinished(*sentence)) continue;
        if (isLongEnough(upTo(*sentence))) return upTo(*sentence);
    }
    const auto characters = text::characters(value);
    for (std::size_t end = characters.size(); end > 0; --end) {
        const bool closesClause = isOneOf(characters[end - 1], clauseMarks) &&
                                  (end == characters.size() || isWhiteSpace(characters[end]));
        if (closesClause && isLongEnough(upTo(characters[end - 1]))) return upTo(characters[end - 1]);
    }
    const auto blank = value.rfind(' ');
    if (blank != std::string_view::npos && isLongEnough(value.substr(0, blank)))
        return value.substr(0, blank);
    return std::nullopt;
}

float rounded(float value, int places) {
    const float scale = std::pow(10.0f, float(places));
    return std::round(value * scale) / scale;
}

std::string resolveAbsolutePath(std::string_view path) {
    const std::string expanded = platform::files::expandingTilde(path);
    return expanded.starts_with('/') ? expanded : (std::filesystem::current_path() / expanded).string();
}

} // namespace tensyl
