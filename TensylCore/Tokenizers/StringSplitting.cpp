#include "TensylCore/Tokenizers/StringSplitting.h"

#include "Platform/Text/Characters.h"

namespace tensyl {

using platform::Regex;

namespace {

void appendIfNotEmpty(std::vector<std::string_view>& pieces, std::string_view piece) {
    if (!piece.empty()) pieces.push_back(piece);
}

} // namespace

std::vector<Regex::Range> ranges(std::string_view text, const Separator& separator) {
    std::vector<Regex::Range> found;
    if (const auto* literal = std::get_if<std::string>(&separator)) {
        for (std::string_view occurrence : platform::text::occurrences(text, *literal)) {
            const auto begin = static_cast<std::size_t>(occurrence.data() - text.data());
            found.push_back({begin, begin + occurrence.size()});
        }
        return found;
    }
    for (const auto& match : std::get<Regex>(separator).all(text)) found.push_back(match.range);
    return found;
}

std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    bool includeSeparators) {
    std::vector<std::string_view> pieces;
    std::size_t start = 0;
    for (const auto& range : ranges(text, separator)) {
        appendIfNotEmpty(pieces, text.substr(start, range.begin - start));
        if (includeSeparators) appendIfNotEmpty(pieces, range.in(text));
        start = range.end;
    }
    appendIfNotEmpty(pieces, text.substr(start));
    return pieces;
}

std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    SplitDelimiterBehavior behavior) {
    if (behavior == SplitDelimiterBehavior::removed)
        return split(text, separator, /*includeSeparators=*/false);
    if (behavior == SplitDelimiterBehavior::isolated)
        return split(text, separator, /*includeSeparators=*/true);
    std::vector<std::string_view> pieces;
    std::size_t start = 0;
    for (const auto& range : ranges(text, separator)) {
        const std::size_t cut = behavior == SplitDelimiterBehavior::mergedWithNext ? range.begin : range.end;
        appendIfNotEmpty(pieces, text.substr(start, cut - start));
        start = cut;
    }
    appendIfNotEmpty(pieces, text.substr(start));
    return pieces;
}

std::vector<std::string_view> split(std::string_view text, const Regex& expression) {
    std::vector<std::string_view> pieces;
    std::size_t start = 0;
    for (const auto& match : expression.all(text)) {
        appendIfNotEmpty(pieces, text.substr(start, match.range.begin - start));
        // A part of the separator becomes a piece, too: the last group that matched or, without groups, all.
        Regex::Range kept = match.range;
        for (const auto& group : match.groups)
            if (group) kept = *group;
        pieces.push_back(kept.in(text));
        start = match.range.end;
    }
    appendIfNotEmpty(pieces, text.substr(start));
    return pieces;
}

} // namespace tensyl
