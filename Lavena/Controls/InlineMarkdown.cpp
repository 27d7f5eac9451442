#include "Lavena/Controls/InlineMarkdown.h"

#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>
#include <optional>
#include <set>
#include <tuple>
#include <utility>

namespace lavena {

namespace {

using platform::codepoints::category, platform::codepoints::Category, platform::codepoints::isWhiteSpace;

bool isAsciiPunctuation(char character) {
    return (character >= '!' && character <= '/') || (character >= ':' && character <= '@') ||
           (character >= '[' && character <= '`') || (character >= '{' && character <= '~');
}
bool isPunctuation(char32_t character) {
    return character < 128 ? isAsciiPunctuation(char(character))
                           : platform::codepoints::isPunctuation(character);
}
bool isSpaceOrPunctuation(char32_t character) { return isWhiteSpace(character) || isPunctuation(character); }
bool isOpeningPunctuation(char32_t character) {
    return category(character) == Category::openPunctuation ||
           category(character) == Category::initialPunctuation;
}
bool isClosingPunctuation(char32_t character) {
    return category(character) == Category::closePunctuation ||
           category(character) == Category::finalPunctuation;
}

/// Returns whether the text has letters of a script without capitals, such as Chinese or Hebrew.
bool usesScriptWithoutCapitals(std::string_view text) {
    for (std::size_t at = 0; at < text.size();)
        if (category(platform::utf8::next(text, at)) == Category::otherLetter) return true;
    return false;
}

/// Returns everything but the text, to compare the styles of two pieces.
auto styleOf(const StyledText& piece) {
    return std::tie(piece.isEmphasized, piece.isStrong, piece.isStruck, piece.isCode, piece.link);
}

/// A run of "*", "_" or "~" that may begin or end a style. It is a separate piece of the text. Characters
/// that have found their counterpart are removed from this piece.
struct Delimiter {
    std::size_t piece;      ///< index of its piece
    char character;         ///< "*", "_" or "~"
    std::size_t length;     ///< number of characters as written
    std::size_t unmatched;  ///< number of characters that have no counterpart yet
    bool canOpen, canClose; ///< whether it can begin a style, and whether it can end one
};

/// A "[" that may begin a link, or a "![" that may begin an image.
struct Bracket {
    std::size_t piece;          ///< index of its own piece
    std::size_t firstDelimiter; ///< index of the first delimiter after it
    bool isImage;
    bool isOnlyText = false; ///< true for a "[" before a finished link, because links can't contain links
};

/// Works in two steps, as CommonMark, the standard for Markdown, describes them. First, one pass over the
/// text finds code, links and delimiters, the runs of "*", "_" or "~". Then the delimiters are matched in
/// pairs, the innermost first.
class Parser {
public:
    explicit Parser(std::string_view text)
        : text_(text), boldMayTouchWords_(usesScriptWithoutCapitals(text)) {} // as in Chinese

    std::vector<StyledText> parse() {
        while (at_ < text_.size()) parseNext();
        applyStyles(/*firstDelimiter=*/0);
        std::vector<StyledText> joined;
        for (StyledText& piece : pieces_) {
            if (piece.text.empty()) continue;
            if (!joined.empty() && styleOf(joined.back()) == styleOf(piece))
                joined.back().text += piece.text;
            else
                joined.push_back(std::move(piece));
        }
        return joined;
    }

private:
    /// Handles the next piece of markup, or the text up to it.
    void parseNext() {
        switch (text_[at_]) {
        case '\\':
            if (at_ + 1 < text_.size() && isAsciiPunctuation(text_[at_ + 1])) ++at_; // "\*" means "*"
            return addText(1);
        case '`':
            return code();
        case '*':
        case '_':
        case '~':
            return delimiter();
        case '!':
            return text_.substr(at_).starts_with("![") ? openBracket("![") : addText(1);
        case '[':
            return openBracket("[");
        case ']':
            return closeBracket();
        case '<':
            return autolink();
        case '&':
            return entity();
        default:
            const std::size_t end = std::min(text_.find_first_of("\\`*_~![]<&", at_), text_.size());
            return addText(end - at_);
        }
    }

    /// Adds the next bytes as text that isn't markup.
    void addText(std::size_t length) {
        add(text_.substr(at_, length));
        at_ += length;
    }
    void add(std::string_view text) {
        if (needsNewPiece_) pieces_.emplace_back();
        needsNewPiece_ = false;
        pieces_.back().text += text;
    }
    /// Adds the next bytes as a piece of their own, because they may turn out to be markup.
    void addPossibleMarkup(std::size_t length) {
        addPiece({std::string(text_.substr(at_, length))});
        at_ += length;
    }
    void addPiece(StyledText piece) {
        pieces_.push_back(std::move(piece));
        needsNewPiece_ = true;
    }

    /// Returns the number of equal characters that begin at `from`.
    std::size_t runLength(std::size_t from) const {
        return std::min(text_.find_first_not_of(text_[from], from), text_.size()) - from;
    }

    /// Reads code. It begins with a run of "`", and ends with the next run of the same length. If there is no
    /// such end, the first run is text.
    void code() {
        const std::size_t length = runLength(at_), start = at_ + length;
        const std::size_t end = findCodeEnd(start, length);
        if (end == text_.npos) return addText(length);
        std::string inside = platform::text::replacing(text_.substr(start, end - start), "\n", " ");
        // One blank at each end only separates the code from the marks, as in `` `a` ``.
        if (inside.size() > 2 && inside.front() == ' ' && inside.back() == ' ' &&
            inside.find_first_not_of(' ') != inside.npos)
            inside = inside.substr(1, inside.size() - 2);
        addPiece({.text = std::move(inside), .isCode = true});
        at_ = end + length;
    }
    /// Returns where the next run of "`" with this length begins, or npos if there is none.
    std::size_t findCodeEnd(std::size_t from, std::size_t length) {
        if (unclosedLengths_.contains(length)) return text_.npos;
        for (std::size_t run = text_.find('`', from); run != text_.npos;) {
            if (runLength(run) == length) return run;
            run = text_.find('`', run + runLength(run));
        }
        unclosedLengths_.insert(length);
        return text_.npos;
    }

    /// Adds a delimiter. The characters beside it decide what it can do. One before a word can begin a style,
    /// as in `*word`; CommonMark calls it left-flanking. One after a word can end a style, as in `word*`; it
    /// is right-flanking. An underscore inside a word, as in `file_name`, does neither.
    void delimiter() {
        const std::size_t length = runLength(at_);
        const char32_t before = at_ == 0 ? ' ' : characterBefore(at_);
        const char32_t after =
            at_ + length == text_.size() ? ' ' : platform::utf8::first(text_.substr(at_ + length));
        const bool isUnderscore = text_[at_] == '_';
        // By the standard, the asterisks in `word**(` can't begin a style, and those in `)**word` can't end
        // one. Here they can if `boldMayTouchWords_` is true. But in `word**)`, they still can't begin a
        // style, and in `(**word`, they can't end one.
        const bool mayTouchWord = boldMayTouchWords_ && length > 1 && !isUnderscore;
        const bool isLeftFlanking =
            !isWhiteSpace(after) && (!isPunctuation(after) || isSpaceOrPunctuation(before) ||
                                     (mayTouchWord && !isClosingPunctuation(after)));
        const bool isRightFlanking =
            !isWhiteSpace(before) && (!isPunctuation(before) || isSpaceOrPunctuation(after) ||
                                      (mayTouchWord && !isOpeningPunctuation(before)));
        delimiters_.push_back(
            {.piece = pieces_.size(),
             .character = text_[at_],
             .length = length,
             .unmatched = length,
             .canOpen = isLeftFlanking && (!isUnderscore || !isRightFlanking || isPunctuation(before)),
             .canClose = isRightFlanking && (!isUnderscore || !isLeftFlanking || isPunctuation(after))});
        addPossibleMarkup(length);
    }
    /// Returns the character that ends before `at`. In UTF-8, it may take several bytes, of which all but the
    /// first begin with the bits 10.
    char32_t characterBefore(std::size_t at) const {
        do --at;
        while (at > 0 && (static_cast<unsigned char>(text_[at]) & 0xC0) == 0x80);
        return platform::utf8::first(text_.substr(at));
    }

    /// Returns whether the two delimiters can begin and end the same style.
    static bool canMatch(const Delimiter& opener, const Delimiter& closer) {
        if (opener.character != closer.character || !opener.canOpen || opener.unmatched == 0) return false;
        if (opener.character == '~') return opener.length == closer.length && opener.length <= 2;
        // CommonMark's rule for delimiters that can both begin and end a style: the sum of the two lengths
        // must not be a multiple of 3, unless both lengths are.
        const bool isAmbiguous = opener.canClose || closer.canOpen;
        return !isAmbiguous || (opener.length + closer.length) % 3 != 0 ||
               (opener.length % 3 == 0 && closer.length % 3 == 0);
    }

    /// Returns the index of the nearest delimiter before `closer` that can begin its style, or nothing if
    /// there is none from `first` on.
    std::optional<std::size_t> findOpener(std::size_t closer, std::size_t first) const {
        for (std::size_t index = closer; index > first;)
            if (canMatch(delimiters_[--index], delimiters_[closer])) return index;
        return std::nullopt;
    }

    /// Closing delimiters of the same sort have the same possible openers, because canMatch() depends only on
    /// their character, `canOpen` and length modulo 3. Only more than two "~" differ: they have no opener.
    static constexpr std::size_t sorts = 3 * 2 * 3;
    static std::size_t sortOf(const Delimiter& closer) {
        const std::size_t character = closer.character == '*' ? 0 : closer.character == '_' ? 1 : 2;
        return character * 6 + (closer.canOpen ? 3 : 0) + closer.length % 3;
    }

    /// Finds the pairs among the delimiters from this index on, and sets the styles between them. Then
    /// forgets these delimiters.
    void applyStyles(std::size_t firstDelimiter) {
        // For each sort of closing delimiter, the first one that may be its opener. All before it have been
        // searched in vain. Not searching them again keeps long texts fast.
        std::array<std::size_t, sorts> firstCandidates;
        firstCandidates.fill(firstDelimiter);
        for (std::size_t closerIndex = firstDelimiter; closerIndex < delimiters_.size(); ++closerIndex) {
            Delimiter& closer = delimiters_[closerIndex];
            while (closer.canClose && closer.unmatched > 0) {
                std::size_t& firstCandidate = firstCandidates[sortOf(closer)];
                const auto openerIndex = findOpener(closerIndex, firstCandidate);
                if (!openerIndex) {
                    firstCandidate = closerIndex;
                    break;
                }
                Delimiter& opener = delimiters_[*openerIndex];
                // Two characters on each side make bold text, one makes it italic.
                const std::size_t used = closer.character == '~'
                                             ? closer.length
                                             : std::min({opener.unmatched, closer.unmatched, 2ul});
                const auto style = closer.character == '~' ? &StyledText::isStruck
                                   : used == 2             ? &StyledText::isStrong
                                                           : &StyledText::isEmphasized;
                for (std::size_t piece = opener.piece + 1; piece < closer.piece; ++piece)
                    pieces_[piece].*style = true;
                for (Delimiter* each : {&opener, &closer}) {
                    each->unmatched -= used;
                    pieces_[each->piece].text.resize(each->unmatched);
                }
                // Pairs can't overlap, so the delimiters between these two can't match later ones.
                for (std::size_t i = *openerIndex + 1; i < closerIndex; ++i) delimiters_[i].unmatched = 0;
            }
        }
        delimiters_.resize(firstDelimiter);
    }

    /// Handles the "[" or "![" that may begin a link or an image.
    void openBracket(std::string_view mark) {
        brackets_.push_back(
            {.piece = pieces_.size(), .firstDelimiter = delimiters_.size(), .isImage = mark == "!["});
        addPossibleMarkup(mark.size());
    }

    /// Handles a "]". If an address follows, as in `[text](address)`, everything since the "[" becomes a
    /// link.
    void closeBracket() {
        if (brackets_.empty()) return addText(1);
        const Bracket bracket = brackets_.back();
        brackets_.pop_back();
        std::size_t at = at_ + 1;
        const auto address = bracket.isOnlyText ? std::nullopt : readAddress(at);
        if (!address) return addText(1);
        applyStyles(bracket.firstDelimiter);
        pieces_[bracket.piece].text.clear(); // this piece is only the "[" or "!["
        if (!bracket.isImage) {
            for (std::size_t i = bracket.piece + 1; i < pieces_.size(); ++i) pieces_[i].link = *address;
            for (Bracket& outer : brackets_)
                if (!outer.isImage) outer.isOnlyText = true; // links can't contain links
        }
        needsNewPiece_ = true; // the text after the link doesn't belong to it
        at_ = at;
    }

    /// Reads a link's `(address "title")` that begins at `position`, and returns the address. Moves
    /// `position` past the ")". Returns nothing if there is no such text. The title is ignored.
    std::optional<std::string> readAddress(std::size_t& position) const {
        const auto skipSpace = [&](std::size_t from) {
            return std::min(text_.find_first_not_of(" \t\n", from), text_.size());
        };
        const auto byteAt = [&](std::size_t index) { return index < text_.size() ? text_[index] : '\0'; };
        if (byteAt(position) != '(') return std::nullopt;
        std::size_t at = skipSpace(position + 1);
        std::string address;
        const auto takeByte = [&] {
            if (text_[at] == '\\' && isAsciiPunctuation(byteAt(at + 1))) ++at;
            address += text_[at++];
        };
        if (byteAt(at) == '<') {
            for (++at; at < text_.size() && text_[at] != '>';) {
                if (text_[at] == '\n' || text_[at] == '<') return std::nullopt;
                takeByte();
            }
            if (byteAt(at++) != '>') return std::nullopt;
        } else {
            constexpr int maxDepth = 32; // of nested parentheses; CommonMark allows such a limit
            for (int depth = 0; at < text_.size() && static_cast<unsigned char>(text_[at]) > ' ';) {
                if (text_[at] == '(' && ++depth > maxDepth) return std::nullopt;
                if (text_[at] == ')' && --depth < 0) break; // the end of the link
                takeByte();
            }
        }
        const std::size_t titleStart = skipSpace(at);
        const char quote = byteAt(titleStart);
        const bool isAfterSpace = titleStart > at;
        if (isAfterSpace && (quote == '"' || quote == '\'' || quote == '(')) {
            const char closing = quote == '(' ? ')' : quote;
            for (at = titleStart + 1; at < text_.size() && text_[at] != closing; ++at)
                if (text_[at] == '\\') ++at;
            if (byteAt(at++) != closing) return std::nullopt;
        }
        at = skipSpace(at);
        if (byteAt(at) != ')') return std::nullopt;
        position = at + 1;
        return address;
    }

    /// Reads a link such as `<https://example.org>` or `<anna@example.org>`. Everything else in angle
    /// brackets is text.
    void autolink() {
        const std::size_t end = text_.find_first_of("<> \t\n", at_ + 1);
        if (end == text_.npos || text_[end] != '>') return addText(1);
        const std::string inside(text_.substr(at_ + 1, end - at_ - 1));
        const std::size_t colon = inside.find(':'), atSign = inside.find('@');
        constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
        // By the standard, a scheme such as "https" has 2 to 32 characters.
        const bool hasScheme = colon >= 2 && colon <= 32 && letters.find(inside[0]) != letters.npos &&
                               inside.find_first_not_of(std::string(letters) + "0123456789+.-") == colon;
        const bool isMail = !hasScheme && atSign != inside.npos && atSign > 0 && atSign + 1 < inside.size() &&
                            inside.find_first_of("\\@:/", atSign + 1) == inside.npos;
        if (!hasScheme && !isMail) return addText(1);
        addPiece({.text = inside, .link = isMail ? "mailto:" + inside : inside});
        at_ = end + 1;
    }

    /// Reads a character that is written by name, such as `&amp;`, or by number, such as `&#8211;`.
    void entity() {
        static constexpr std::pair<std::string_view, std::string_view> named[] = {
            {"&amp;", "&"},   {"&lt;", "<"},   {"&gt;", ">"},
            {"&quot;", "\""}, {"&apos;", "'"}, {"&nbsp;", "\u00A0"}};
        const std::string_view rest = text_.substr(at_);
        for (const auto& [name, meaning] : named)
            if (rest.starts_with(name)) {
                add(meaning);
                at_ += name.size();
                return;
            }
        if (rest.starts_with("&#")) {
            const bool isHexadecimal = rest.size() > 2 && (rest[2] == 'x' || rest[2] == 'X');
            const char* const digits = rest.data() + (isHexadecimal ? 3 : 2);
            // CommonMark's limit for decimal numbers. Its limit of 6 for hexadecimal ones isn't checked.
            constexpr int maxDigits = 7;
            std::uint32_t number = 0;
            const auto [end, error] =
                std::from_chars(digits, rest.data() + rest.size(), number, isHexadecimal ? 16 : 10);
            if (error == std::errc() && end != rest.data() + rest.size() && *end == ';' &&
                end - digits <= maxDigits) {
                std::string character;
                // A number that no character can have gives the replacement character.
                const bool isValid =
                    number != 0 && number <= 0x10FFFF && (number < 0xD800 || number > 0xDFFF);
                platform::utf8::append(character, isValid ? char32_t(number) : platform::utf8::replacement);
                add(character);
                at_ += std::size_t(end - rest.data()) + 1;
                return;
            }
        }
        addText(1);
    }

    const std::string_view text_;
    /// Whether the text has letters without capitals, as in Chinese, Japanese and Korean. Such languages put
    /// no space between a bold quotation or heading and the next word or ending: "**「計画」**を",
    /// "**期限:**3月", "**'계획'**을". By the standard, these asterisks would be shown, and the text between
    /// them wouldn't be bold.
    ///
    /// So in such a text, two or more asterisks work there, too. Single ones follow the standard, because
    /// they may mean a multiplication or a footnote.
    const bool boldMayTouchWords_;
    std::size_t at_ = 0; ///< where the text that isn't handled yet begins
    std::vector<StyledText> pieces_;
    bool needsNewPiece_ = true; ///< false while add() may append to the last piece
    std::vector<Delimiter> delimiters_;
    std::vector<Bracket> brackets_;
    /// Lengths of runs of "`" that don't occur again. Not searching for them twice keeps long texts fast.
    std::set<std::size_t> unclosedLengths_;
};

} // namespace

std::vector<StyledText> parseInlineMarkdown(std::string_view markdown) { return Parser(markdown).parse(); }

} // namespace lavena
