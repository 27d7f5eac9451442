#include "Platform/Text/Regex.h"

#include "Platform/Text/Ascii.h"
#include "Platform/Text/Icu.h"
#include "Platform/Text/Utf8.h"

#include <unicode/regex.h>
#include <unicode/utf16.h>

#include <algorithm>

namespace platform {

namespace {

/// A text in UTF-16, which ICU searches fastest. Converts positions in it to positions in the original UTF-8,
/// and back.
class SearchedText {
public:
    explicit SearchedText(std::string_view text) : size_(text.size()) {
        text::unicode::length(text); // throws if the text is too long for ICU
        units_.reserve(text.size());
        if (text::isAscii(text)) {
            units_.assign(text.begin(), text.end());
        } else {
            byteOffsets_.reserve(text.size() + 1);
            for (std::size_t at = 0; at < text.size();) {
                const auto begin = static_cast<std::uint32_t>(at);
                const char32_t codePoint = utf8::next(text, at);
                byteOffsets_.push_back(begin);
                // Above U+FFFF, a code point takes two units of UTF-16.
                if (codePoint > 0xFFFF) {
                    byteOffsets_.push_back(begin);
                    units_.push_back(U16_LEAD(codePoint));
                    units_.push_back(U16_TRAIL(codePoint));
                } else {
                    units_.push_back(static_cast<char16_t>(codePoint));
                }
            }
            byteOffsets_.push_back(static_cast<std::uint32_t>(size_));
        }
        alias_.setTo(false, units_.data(), static_cast<std::int32_t>(units_.size()));
    }
    SearchedText(const SearchedText&) = delete;

    const icu::UnicodeString& units() const { return alias_; }
    std::size_t byteAt(std::int32_t unit) const {
        return byteOffsets_.empty() ? static_cast<std::size_t>(unit)
                                    : byteOffsets_[static_cast<std::size_t>(unit)];
    }
    std::int32_t unitAt(std::size_t byte) const {
        if (byteOffsets_.empty()) return static_cast<std::int32_t>(std::min(byte, size_));
        // The last offset is that of the end, which the search returns if no unit begins at or after `byte`.
        auto unit = std::lower_bound(byteOffsets_.begin(), byteOffsets_.end() - 1, byte);
        return static_cast<std::int32_t>(unit - byteOffsets_.begin());
    }

private:
    std::size_t size_;
    std::u16string units_;
    std::vector<std::uint32_t> byteOffsets_; ///< offset of each unit's code point; empty for ASCII
    icu::UnicodeString alias_;               ///< refers to units_ without a copy
};

/// Limits the time of a search, as some patterns would take more than a lifetime for thirty letters. ICU
/// counts in steps of about a millisecond. The limit covers the search for all matches, so it grows with the
/// text: `baseSteps`, plus one step for every `lettersPerStep`. Ordinary patterns need fewer steps per
/// letter.
constexpr std::int32_t baseSteps = 3'000, lettersPerStep = 250;

void check(UErrorCode status) {
    if (status == U_REGEX_TIME_OUT) throw RegexError("This regular expression takes too long for the text");
    if (status == U_REGEX_STACK_OVERFLOW)
        throw RegexError("The text is too long for this regular expression");
    if (U_FAILURE(status)) throw RegexError(u_errorName(status));
}

std::uint32_t flags(Regex::Options options) {
    std::uint32_t result = 0;
    if (options.ignoreCase) result |= UREGEX_CASE_INSENSITIVE;
    return result;
}

} // namespace

struct Regex::Compiled {
    std::unique_ptr<const icu::RegexPattern> pattern;

    std::unique_ptr<icu::RegexMatcher> matcher(const SearchedText& text) const {
        UErrorCode status = U_ZERO_ERROR;
        std::unique_ptr<icu::RegexMatcher> result(pattern->matcher(text.units(), status));
        check(status);
        result->setTimeLimit(baseSteps + text.units().length() / lettersPerStep, status);
        check(status);
        return result;
    }
};

Regex::Regex(std::string_view pattern) : Regex(pattern, Options{}) {}

Regex::Regex(std::string_view pattern, Options options) {
    UErrorCode status = U_ZERO_ERROR;
    UParseError where{};
    std::unique_ptr<const icu::RegexPattern> compiled(icu::RegexPattern::compile(
        icu::UnicodeString::fromUTF8(text::unicode::piece(pattern)), flags(options), where, status));
    if (U_FAILURE(status))
        throw RegexError("Invalid regular expression (" + std::string(u_errorName(status)) +
                         "): " + std::string(pattern));
    compiled_ = std::make_shared<Compiled>(Compiled{std::move(compiled)});
}

namespace {

Regex::Match currentMatch(const icu::RegexMatcher& matcher, const SearchedText& text) {
    UErrorCode status = U_ZERO_ERROR;
    const auto range = [&](std::int32_t group) -> std::optional<Regex::Range> {
        const std::int32_t begin = matcher.start(group, status), end = matcher.end(group, status);
        check(status);
        if (begin < 0) return std::nullopt;
        return Regex::Range{text.byteAt(begin), text.byteAt(end)};
    };
    Regex::Match match{*range(0), {}};
    match.groups.reserve(static_cast<std::size_t>(matcher.groupCount()));
    for (std::int32_t group = 1; group <= matcher.groupCount(); ++group) match.groups.push_back(range(group));
    return match;
}

} // namespace

std::optional<Regex::Match> Regex::first(std::string_view text, std::size_t from) const {
    if (from > text.size()) return std::nullopt;
    const SearchedText searched(text);
    auto matcher = compiled_->matcher(searched);
    UErrorCode status = U_ZERO_ERROR;
    const bool found = matcher->find(searched.unitAt(from), status);
    check(status);
    if (!found) return std::nullopt;
    return currentMatch(*matcher, searched);
}

std::vector<Regex::Match> Regex::all(std::string_view text) const {
    const SearchedText searched(text);
    auto matcher = compiled_->matcher(searched);
    std::vector<Match> matches;
    UErrorCode status = U_ZERO_ERROR;
    while (matcher->find(status)) matches.push_back(currentMatch(*matcher, searched));
    check(status);
    return matches;
}

std::string Regex::replacing(std::string_view text, std::string_view replacement) const {
    const auto isDigit = [&](std::size_t at) {
        return at < replacement.size() && replacement[at] >= '0' && replacement[at] <= '9';
    };
    std::string result;
    std::size_t rest = 0;
    for (const Match& match : all(text)) {
        result += text.substr(rest, match.range.begin - rest);
        rest = match.range.end;
        for (std::size_t at = 0; at < replacement.size();) {
            const char byte = replacement[at++];
            if (byte == '\\' && at < replacement.size()) {
                result += replacement[at++];
            } else if (byte == '$' && isDigit(at)) {
                auto group = static_cast<std::size_t>(replacement[at++] - '0');
                // Another digit belongs to the number only if there are that many groups.
                while (isDigit(at)) {
                    const std::size_t longerNumber =
                        group * 10 + static_cast<std::size_t>(replacement[at] - '0');
                    if (longerNumber > match.groups.size()) break;
                    group = longerNumber;
                    ++at;
                }
                if (group == 0)
                    result += match.range.in(text);
                else if (group <= match.groups.size() && match.groups[group - 1])
                    result += match.groups[group - 1]->in(text);
            } else {
                result += byte;
            }
        }
    }
    result += text.substr(rest);
    return result;
}

} // namespace platform
