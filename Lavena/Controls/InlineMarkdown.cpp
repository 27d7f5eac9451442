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

using platform::codepoints::category, platform::codepoints::Category;

bool isAsciiPunctuation(char letter) {
    return (letter >= '!' && letter <= '/') || (letter >= ':' && letter <= '@') ||
           (letter >= '[' && letter <= '`') || (letter >= '{' && letter <= '~');
}
bool isPunctuation(char32_t letter) {
    return letter < 128 ? isAsciiPunctuation(char(letter)) : platform::codepoints::isPunctuation(letter);
}

/// Returns everything but the text, to compare the styles of two pieces.
auto styleOf(const StyledText& piece) {
    return std::tie(piece.isEmphasized, piece.isStrong, piece.isStruck, piece.isCode, piece.link);
}

/// A run of "*", "_" or "~" that may begin or end a style. Its characters are a piece of their own, and are
/// removed from that when they find their counterpart.
struct Delimiter {
    std::size_t piece;        ///< index of that piece
    char kind;                ///< the character
    std::size_t length, left; ///< number of characters as written, and of those without a counterpart so far
    bool opens, closes;       ///< whether it can begin a style, and whether it can end one
};

/// A "[" that may begin a link, or a "![" that may begin an image.
struct Bracket {
    std::size_t piece, delimiter; ///< indices of its own piece and of the first delimiter after it
    bool isImage;
    bool isActive = true; ///< false once it contains a link: links can't be nested
};

/// Works in two steps, as CommonMark, the standard for Markdown, describes them. First, one pass over the
/// text finds code, links and delimiters, the runs of "*", "_" or "~". Then the delimiters are matched in
/// pairs, the innermost first.
class Parser {
public:
    explicit Parser(std::string_view text) : text_(text) {
        for (std::size_t at = 0; at < text.size() && !hasCaselessLetters_;)
            hasCaselessLetters_ = category(platform::utf8::next(text, at)) == Category::otherLetter;
    }

    std::vector<StyledText> parse() {
        while (at_ < text_.size()) step();
        match(0);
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
    void step() {
        const char letter = text_[at_];
        switch (letter) {
        case '\\':
            if (at_ + 1 < text_.size() && isAsciiPunctuation(text_[at_ + 1])) ++at_;
            return addText(1);
        case '`':
            return code();
        case '*':
        case '_':
        case '~':
            return delimiter();
        case '!':
            if (text_.substr(at_).starts_with("![")) {
                brackets_.push_back({pieces_.size(), delimiters_.size(), true});
                return addPiece(2);
            }
            return addText(1);
        case '[':
            brackets_.push_back({pieces_.size(), delimiters_.size(), false});
            return addPiece(1);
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

    /// Adds text that isn't markup.
    void addText(std::size_t length) { add(text_.substr(at_, length)), at_ += length; }
    void add(std::string_view text) {
        if (pieces_.empty() || isClosed_) pieces_.emplace_back();
        isClosed_ = false;
        pieces_.back().text += text;
    }
    /// Adds a separate piece, which may still turn out to be markup.
    void addPiece(std::size_t length) {
        addPiece({std::string(text_.substr(at_, length))});
        at_ += length;
    }
    void addPiece(StyledText piece) {
        pieces_.push_back(std::move(piece));
        isClosed_ = true;
    }

    /// Returns how many times the character at `from` is repeated from there on.
    std::size_t run(std::size_t from) const {
        return std::min(text_.find_first_not_of(text_[from], from), text_.size()) - from;
    }

    /// Reads code, which ends at a run of "`" as long as the one at its beginning. If there is none, the run
    /// is text.
    void code() {
        const std::size_t length = run(at_), start = at_ + length;
        if (!unclosedCode_.contains(length))
            for (std::size_t end = text_.find('`', start); end != text_.npos;) {
                const std::size_t closing = run(end);
                if (closing == length) {
                    std::string inside =
                        platform::text::replacing(text_.substr(start, end - start), "\n", " ");
                    // One blank at each end only separates the code from the marks, as in `` `a` ``.
                    if (inside.size() > 2 && inside.front() == ' ' && inside.back() == ' ' &&
                        inside.find_first_not_of(' ') != inside.npos)
                        inside = inside.substr(1, inside.size() - 2);
                    addPiece({.text = std::move(inside), .isCode = true});
                    at_ = end + length;
                    return;
                }
                end = text_.find('`', end + closing);
            }
        unclosedCode_.insert(length);
        addText(length);
    }

    /// Adds a delimiter. The characters beside it decide what it can do. One before a word can begin a style,
    /// as in `*word`; the standard calls it left-flanking. One after a word can end a style, as in `word*`;
    /// it is right-flanking. An underscore inside a word, as in `file_name`, does neither.
    void delimiter() {
        const std::size_t length = run(at_);
        const char32_t before = at_ == 0 ? ' ' : letterBefore(at_);
        const char32_t after =
            at_ + length == text_.size() ? ' ' : platform::utf8::first(text_.substr(at_ + length));
        using platform::codepoints::isWhiteSpace;
        const auto isSpaceOrPunctuation = [](char32_t letter) {
            return isWhiteSpace(letter) || isPunctuation(letter);
        };
        // In some languages, a delimiter may touch a word where the standard wants a space: see
        // `hasCaselessLetters_`.
        const bool isUnderscore = text_[at_] == '_',
                   mayTouchWord = length > 1 && !isUnderscore && hasCaselessLetters_;
        const bool isLeftFlanking =
            !isWhiteSpace(after) &&
            (!isPunctuation(after) || isSpaceOrPunctuation(before) || (mayTouchWord && !isClosing(after)));
        const bool isRightFlanking =
            !isWhiteSpace(before) &&
            (!isPunctuation(before) || isSpaceOrPunctuation(after) || (mayTouchWord && !isOpening(before)));
        delimiters_.push_back(
            {pieces_.size(), text_[at_], length, length,
             isLeftFlanking && (!isUnderscore || !isRightFlanking || isPunctuation(before)),
             isRightFlanking && (!isUnderscore || !isLeftFlanking || isPunctuation(after))});
        addPiece(length);
    }
    static bool isOpening(char32_t letter) {
        return category(letter) == Category::openPunctuation ||
               category(letter) == Category::initialPunctuation;
    }
    static bool isClosing(char32_t letter) {
        return category(letter) == Category::closePunctuation ||
               category(letter) == Category::finalPunctuation;
    }
    /// Returns the letter that ends before `at`. In UTF-8, it may take several bytes, of which all but the
    /// first begin with the bits 10.
    char32_t letterBefore(std::size_t at) const {
        do --at;
        while (at > 0 && (static_cast<unsigned char>(text_[at]) & 0xC0) == 0x80);
        return platform::utf8::first(text_.substr(at));
    }

    /// Returns whether the two delimiters can begin and end the same style.
    static bool canMatch(const Delimiter& opener, const Delimiter& closer) {
        if (opener.kind != closer.kind || !opener.opens || opener.left == 0) return false;
        if (opener.kind == '~') return opener.length == closer.length && opener.length <= 2;
        // The standard's rule for delimiters that can both begin and end a style: the sum of the two lengths
        // must not be a multiple of 3, unless both lengths are.
        const bool isAmbiguous = opener.closes || closer.opens;
        return !isAmbiguous || (opener.length + closer.length) % 3 != 0 ||
               (opener.length % 3 == 0 && closer.length % 3 == 0);
    }

    /// Finds the pairs among the delimiters from this one on, sets the styles between them, and removes the
    /// delimiters.
    void match(std::size_t bottom) {
        // Keeps long texts fast. A closing delimiter searches backwards for its opener. If it finds none,
        // later ones of the same sort need not search there again, so their search ends at this floor.
        //
        // There are 18 sorts: 3 characters, times 2 for whether the delimiter can also open, times 3 for the
        // remainder of its length divided by 3.
        std::array<std::size_t, 18> floors;
        floors.fill(bottom);
        for (std::size_t c = bottom; c < delimiters_.size(); ++c) {
            Delimiter& closer = delimiters_[c];
            while (closer.closes && closer.left > 0) {
                const std::size_t kind = closer.kind == '*' ? 0 : closer.kind == '_' ? 6 : 12;
                std::size_t& floor = floors[kind + (closer.opens ? 3 : 0) + closer.length % 3];
                std::size_t o = c;
                while (o > floor && !canMatch(delimiters_[o - 1], closer)) --o;
                if (o == floor) {
                    floor = c;
                    break;
                }
                Delimiter& opener = delimiters_[--o];
                // Two characters on each side make bold text, one makes it italic.
                const std::size_t used =
                    closer.kind == '~' ? closer.length : std::min({opener.left, closer.left, 2ul});
                for (std::size_t piece = opener.piece + 1; piece < closer.piece; ++piece) {
                    StyledText& inside = pieces_[piece];
                    (closer.kind == '~' ? inside.isStruck
                     : used == 2        ? inside.isStrong
                                        : inside.isEmphasized) = true;
                }
                for (Delimiter* each : {&opener, &closer}) {
                    each->left -= used;
                    pieces_[each->piece].text.resize(each->left);
                }
                for (std::size_t between = o + 1; between < c; ++between) delimiters_[between].left = 0;
            }
        }
        delimiters_.resize(bottom);
    }

    /// Handles a "]". If an address follows, as in `[text](address)`, everything since the "[" becomes a
    /// link.
    void closeBracket() {
        if (brackets_.empty()) return addText(1);
        const Bracket bracket = brackets_.back();
        brackets_.pop_back();
        std::size_t end = at_ + 1;
        const auto address = bracket.isActive ? target(end) : std::nullopt;
        if (!address) return addText(1);
        match(bracket.delimiter);
        pieces_[bracket.piece].text.clear();
        if (!bracket.isImage) {
            for (std::size_t i = bracket.piece + 1; i < pieces_.size(); ++i) pieces_[i].link = *address;
            for (Bracket& outer : brackets_) outer.isActive = outer.isActive && outer.isImage;
        }
        isClosed_ = true;
        at_ = end;
    }

    /// Reads a link's `(address "title")` at `end`, moves `end` past it, and returns the address. Returns
    /// nothing if there is no such text. The title is ignored.
    std::optional<std::string> target(std::size_t& end) const {
        const auto skipSpace = [&](std::size_t from) {
            return std::min(text_.find_first_not_of(" \t\n", from), text_.size());
        };
        const auto letter = [&](std::size_t index) { return index < text_.size() ? text_[index] : '\0'; };
        if (letter(end) != '(') return std::nullopt;
        std::size_t at = skipSpace(end + 1);
        std::string address;
        const auto takeLetter = [&] {
            if (text_[at] == '\\' && isAsciiPunctuation(letter(at + 1))) ++at;
            address += text_[at++];
        };
        if (letter(at) == '<') {
            for (++at; at < text_.size() && text_[at] != '>';) {
                if (text_[at] == '\n' || text_[at] == '<') return std::nullopt;
                takeLetter();
            }
            if (letter(at++) != '>') return std::nullopt;
        } else {
            constexpr int maxDepth = 32; // parentheses within parentheses, in an address
            for (int depth = 0; at < text_.size() && static_cast<unsigned char>(text_[at]) > ' ';) {
                depth += (text_[at] == '(') - (text_[at] == ')');
                if (depth < 0) break;
                if (depth > maxDepth) return std::nullopt;
                takeLetter();
            }
        }
        const std::size_t title = skipSpace(at);
        if (const char quote = letter(title); title > at && (quote == '"' || quote == '\'' || quote == '(')) {
            const char closing = quote == '(' ? ')' : quote;
            for (at = title + 1; at < text_.size() && text_[at] != closing; ++at)
                if (text_[at] == '\\') ++at;
            if (letter(at++) != closing) return std::nullopt;
        }
        at = skipSpace(at);
        if (letter(at) != ')') return std::nullopt;
        end = at + 1;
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
            const char* const digits = rest.data() + 2 + isHexadecimal;
            std::uint32_t number = 0;
            const auto [end, error] =
                std::from_chars(digits, rest.data() + rest.size(), number, isHexadecimal ? 16 : 10);
            if (error == std::errc() && end != rest.data() + rest.size() && *end == ';' &&
                end - digits <= 7) {
                std::string letter;
                // Other numbers stand for no character, and give the replacement character.
                const bool isLetter =
                    number != 0 && number <= 0x10FFFF && (number < 0xD800 || number > 0xDFFF);
                platform::utf8::append(letter, isLetter ? char32_t(number) : platform::utf8::replacement);
                add(letter);
                at_ += std::size_t(end - rest.data()) + 1;
                return;
            }
        }
        addText(1);
    }

    const std::string_view text_;
    /// Whether the text has letters that have no capitals, as in Chinese, Japanese and Korean. Such languages
    /// put no space between a bold quotation or heading and the next word or ending: "**「計画」**を",
    /// "**期限:**3月", "**'계획'**을". By the standard, these asterisks wouldn't make the text bold but stay
    /// in it.
    ///
    /// So in such a text, two or more asterisks may touch a word. Single ones follow the standard, because
    /// they may mean a multiplication or a footnote.
    bool hasCaselessLetters_ = false;
    std::size_t at_ = 0;
    std::vector<StyledText> pieces_;
    bool isClosed_ = false; ///< whether the last piece is complete, so that text begins a new one
    std::vector<Delimiter> delimiters_;
    std::vector<Bracket> brackets_;
    std::set<std::size_t> unclosedCode_; ///< lengths of runs of "`" that are known to be never closed
};

} // namespace

std::vector<StyledText> parseInlineMarkdown(std::string_view markdown) { return Parser(markdown).parse(); }

} // namespace lavena
