#include "Platform/Json/Json.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/Utf8.h"

#include <algorithm>
#include <charconv>
#include <unordered_set>

namespace platform {

namespace {

constexpr int maximumDepth = 512; ///< deeper nesting might overflow the stack

class Parser {
public:
    Parser(std::string_view text, Json::RepeatedKeys repeatedKeys)
        : text_(text), repeatedKeys_(repeatedKeys) {}

    Json document() {
        Json result = firstValue();
        skipSpace();
        if (at_ != text_.size()) fail("unexpected text after the value");
        return result;
    }

    Json firstValue() {
        // Skips the byte-order mark, which has three bytes.
        if (text_.starts_with("\uFEFF")) at_ = 3;
        Json result = value();
        if (!utf8::isValid(text_.substr(0, at_))) fail("the text is not UTF-8");
        return result;
    }
    std::size_t end() const { return at_; }

private:
    [[noreturn]] void fail(const std::string& what) const {
        throw JsonError(JsonError::Case::syntax, "",
                        "Invalid JSON: " + what + " (byte " + std::to_string(at_) + ")");
    }

    /// Returns the next byte, or NUL at the end, which no rule accepts.
    char peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }

    void skipSpace() {
        while (peek() == ' ' || peek() == '\n' || peek() == '\r' || peek() == '\t') ++at_;
    }

    bool accept(char byte) {
        skipSpace();
        if (peek() != byte) return false;
        ++at_;
        return true;
    }

    void expect(char byte) {
        if (!accept(byte)) fail(std::string("'") + byte + "' is missing");
    }

    Json word(std::string_view name, Json meaning) {
        if (!text_.substr(at_).starts_with(name)) fail("a value is missing");
        at_ += name.size();
        return meaning;
    }

    Json value() {
        skipSpace();
        switch (peek()) {
        case '{':
            return nested([this] { return object(); });
        case '[':
            return nested([this] { return array(); });
        case '"':
            return string();
        case 't':
            return word("true", true);
        case 'f':
            return word("false", false);
        case 'n':
            return word("null", nullptr);
        default:
            return number();
        }
    }

    template<class Read>
    Json nested(Read read) {
        if (++depth_ > maximumDepth) fail("the nesting is too deep");
        ++at_;
        Json result = read();
        --depth_;
        return result;
    }

    Json array() {
        Json::Array values;
        if (accept(']')) return values;
        do values.push_back(value());
        while (accept(','));
        expect(']');
        return values;
    }

    Json object() {
        Json::Object members;
        if (accept('}')) return members;
        do {
            skipSpace();
            if (peek() != '"') fail("a key is missing");
            std::string key = string();
            expect(':');
            members.emplace_back(std::move(key), value());
        } while (accept(','));
        expect('}');
        if (repeatedKeys_ == Json::RepeatedKeys::refused) requireUniqueKeys(members);
        return members;
    }

    void requireUniqueKeys(const Json::Object& members) const {
        // For a few keys, comparing them all is faster than building a set.
        if (members.size() <= 16) {
            for (auto member = members.begin(); member != members.end(); ++member)
                for (auto earlier = members.begin(); earlier != member; ++earlier)
                    if (earlier->first == member->first)
                        fail("the key \"" + member->first + "\" is repeated");
            return;
        }
        std::unordered_set<std::string_view> keys(members.size());
        for (const auto& [key, value] : members)
            if (!keys.insert(key).second) fail("the key \"" + key + "\" is repeated");
    }

    /// Reads a string, from its opening to its closing quotation mark.
    std::string string() {
        std::string result;
        ++at_; // the opening quotation mark
        while (true) {
            const std::size_t begin = at_;
            while (at_ < text_.size() && text_[at_] != '"' && text_[at_] != '\\' &&
                   static_cast<unsigned char>(text_[at_]) >= 0x20)
                ++at_;
            result.append(text_, begin, at_ - begin);
            if (peek() == '"') break;
            if (peek() != '\\')
                fail(at_ < text_.size() ? "a control character in a string" : "a string is not terminated");
            ++at_; // the backslash
            escape(result);
            ++at_; // the escape's last character
        }
        ++at_; // the closing quotation mark
        return result;
    }

    /// Reads an escape after the backslash. Leaves `at_` on its last character.
    void escape(std::string& result) {
        switch (peek()) {
        case '"':
        case '\\':
        case '/':
            result += peek();
            return;
        case 'b':
            result += '\b';
            return;
        case 'f':
            result += '\f';
            return;
        case 'n':
            result += '\n';
            return;
        case 'r':
            result += '\r';
            return;
        case 't':
            result += '\t';
            return;
        case 'u':
            break;
        default:
            fail("an invalid escape sequence");
        }
        // Characters above U+FFFF are written as two escapes, a surrogate pair: "\ud83d\ude00" is U+1F600.
        char32_t codePoint = hexadecimal();
        if (codePoint >= 0xD800 && codePoint < 0xDC00 && text_.substr(at_ + 1).starts_with("\\u")) {
            at_ += 2;
            const char32_t low = hexadecimal();
            if (low < 0xDC00 || low > 0xDFFF) fail("an unpaired surrogate");
            codePoint = 0x10000 + ((codePoint - 0xD800) << 10) + (low - 0xDC00);
        }
        if (codePoint >= 0xD800 && codePoint <= 0xDFFF) fail("an unpaired surrogate");
        utf8::append(result, codePoint);
    }

    char32_t hexadecimal() {
        const std::string_view digits = text_.substr(at_ + 1, 4);
        std::uint32_t unit = 0;
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), unit, 16);
        if (digits.size() != 4 || error != std::errc() || end != digits.data() + 4)
            fail("an invalid escape sequence");
        at_ += 4;
        return unit;
    }

    std::size_t skipDigits() {
        const std::size_t begin = at_;
        while (peek() >= '0' && peek() <= '9') ++at_;
        return at_ - begin;
    }

    Json number() {
        const std::size_t begin = at_;
        if (peek() == '-') ++at_;
        const bool startsWithZero = peek() == '0';
        const std::size_t digits = skipDigits();
        const bool isNoNumber = digits == 0 || (startsWithZero && digits > 1); // JSON has no "01"
        if (isNoNumber) fail("a value is missing");
        bool whole = true;
        if (peek() == '.') {
            whole = false;
            ++at_;
            if (skipDigits() == 0) fail("digits are missing");
        }
        if (peek() == 'e' || peek() == 'E') {
            whole = false;
            ++at_;
            if (peek() == '+' || peek() == '-') ++at_;
            if (skipDigits() == 0) fail("digits are missing");
        }
        const std::string_view literal = text_.substr(begin, at_ - begin);
        if (whole)
            if (auto value = numbers::parseInteger(literal)) return *value;
        auto value = numbers::parseDecimal(literal);
        if (!value) fail("a number is too large");
        return *value;
    }

    std::string_view text_;
    Json::RepeatedKeys repeatedKeys_;
    std::size_t at_ = 0;
    int depth_ = 0;
};

} // namespace

Json Json::parse(std::string_view text, RepeatedKeys repeatedKeys) {
    return Parser(text, repeatedKeys).document();
}

Json Json::takeFirst(std::string_view& text, RepeatedKeys repeatedKeys) {
    Parser parser(text, repeatedKeys);
    Json result = parser.firstValue();
    text.remove_prefix(parser.end());
    return result;
}

} // namespace platform
