#include "TensylCore/Tokenizers/StringSplitting.h"

#include "Platform/Text/Characters.h"

#include <algorithm>

namespace tensyl {

using platform::Regex;

namespace {

/// Below U+0300 every text has a single form, so bytes tell whether two texts are equal.
bool hasOneForm(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return static_cast<unsigned char>(c) < 0xCC; });
}

/// A line feed is also found behind a carriage return, though the two are one character.
std::vector<std::string_view> searchUnits(std::string_view text) {
    std::vector<std::string_view> units;
    for (std::string_view character : platform::text::characters(text)) {
        if (character == "\r\n") {
            units.push_back(character.substr(0, 1));
            character.remove_prefix(1);
        }
        units.push_back(character);
    }
    return units;
}

bool sameText(std::string_view a, std::string_view b) {
    return a == b || (!(hasOneForm(a) && hasOneForm(b)) && platform::text::equal(a, b));
}

std::vector<Regex::Range> literalRanges(std::string_view text, std::string_view what) {
    std::vector<Regex::Range> found;
    if (what.empty()) return found;
    if (hasOneForm(text) && hasOneForm(what)) {
        for (std::size_t at = text.find(what); at != text.npos; at = text.find(what, at + what.size()))
            found.push_back({at, at + what.size()});
        return found;
    }
    const auto units = searchUnits(text), wanted = searchUnits(what);
    auto offset = [&](auto unit) {
        return unit == units.end() ? text.size() : static_cast<std::size_t>(unit->data() - text.data());
    };
    for (auto from = units.begin();;) {
        const auto match = std::search(from, units.end(), wanted.begin(), wanted.end(), sameText);
        if (match == units.end()) return found;
        from = match + static_cast<std::ptrdiff_t>(wanted.size());
        found.push_back({offset(match), offset(from)});
    }
}

void appendIfAny(std::vector<std::string_view>& pieces, std::string_view piece) {
    if (!piece.empty()) pieces.push_back(piece);
}

} // namespace

std::vector<Regex::Range> ranges(std::string_view text, const Separator& separator) {
    if (const auto* literal = std::get_if<std::string>(&separator)) return literalRanges(text, *literal);
    std::vector<Regex::Range> found;
    for (const auto& match : std::get<Regex>(separator).all(text)) found.push_back(match.range);
    return found;
}

std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    bool includeSeparators) {
    std::vector<std::string_view> pieces;
    std::size_t start = 0;
    for (const auto& range : ranges(text, separator)) {
        appendIfAny(pieces, text.substr(start, range.begin - start));
        if (includeSeparators) appendIfAny(pieces, range.in(text));
        start = range.end;
    }
    appendIfAny(pieces, text.substr(start));
    return pieces;
}

std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    SplitDelimiterBehavior behavior) {
    if (behavior == SplitDelimiterBehavior::removed) return split(text, separator, false);
    if (behavior == SplitDelimiterBehavior::isolated) return split(text, separator, true);
    std::vector<std::string_view> pieces;
    std::size_t start = 0;
    for (const auto& range : ranges(text, separator)) {
        const std::size_t cut = behavior == SplitDelimiterBehavior::mergedWithNext ? range.begin : range.end;
        appendIfAny(pieces, text.substr(start, cut - start));
        start = cut;
    }
    appendIfAny(pieces, text.substr(start));
    return pieces;
}

std::vector<std::string_view> split(std::string_view text, const Regex& expression) {
    std::vector<std::string_view> pieces;
    std::size_t start = 0;
    for (const auto& match : expression.all(text)) {
        appendIfAny(pieces, text.substr(start, match.range.begin - start));
        Regex::Range kept = match.range;
        for (const auto& group : match.groups)
            if (group) kept = *group;
        pieces.push_back(kept.in(text));
        start = match.range.end;
    }
    appendIfAny(pieces, text.substr(start));
    return pieces;
}

std::string replacing(std::string_view text, const std::string& what, std::string_view with) {
    std::string result;
    std::size_t start = 0;
    for (const auto& range : literalRanges(text, what)) {
        result += text.substr(start, range.begin - start);
        result += with;
        start = range.end;
    }
    return result += text.substr(start);
}

} // namespace tensyl
