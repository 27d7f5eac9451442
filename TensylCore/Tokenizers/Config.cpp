#include "TensylCore/Tokenizers/Config.h"

#include "Platform/Json/Json.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/Utf8.h"

#include <fmt/format.h>

namespace tensyl {

namespace {

/// Converts the elements with `convert`, which turns a JSON value into a Config.
template<class Convert>
Config convertArray(const platform::Json::Array& values, Convert convert) {
    Config::Array array;
    array.reserve(values.size());
    for (const auto& value : values) array.push_back(convert(value));
    return array;
}

template<class Convert>
Config convertObject(const platform::Json::Object& members, Convert convert) {
    Config::Dictionary dictionary;
    dictionary.reserve(members.size());
    for (const auto& [name, value] : members) dictionary.insert_or_assign(name, convert(value));
    return dictionary;
}

Config convertNumber(const platform::Json& json) {
    if (auto whole = json.wholeNumber()) return *whole;
    return *json.number();
}

/// Combines two hashes. The constant, 2^64 divided by the golden ratio, spreads the results well.
std::size_t combined(std::size_t seed, std::size_t hash) {
    return seed ^ (hash + 0x9e3779b97f4a7c15u + (seed << 6) + (seed >> 2));
}

} // namespace

Config::Config(Array array) : value_(std::make_shared<const Array>(std::move(array))) {}
Config::Config(Dictionary dictionary) : value_(std::make_shared<const Dictionary>(std::move(dictionary))) {}

Config Config::array(std::initializer_list<Config> values) { return Array(values); }

Config Config::dictionary(std::initializer_list<std::pair<Text, Config>> members) {
    Dictionary dictionary;
    for (const auto& [name, value] : members) dictionary.insert_or_assign(name, value);
    return dictionary;
}

// Converts whole values. The name only means that the keys of objects become BinaryDistinctStrings.
Config Config::convertToBinaryDistinctKeys(const platform::Json& json) {
    if (const auto* members = json.object()) return convertObject(*members, convertToBinaryDistinctKeys);
    if (const auto* values = json.array()) return convertArray(*values, convertToBinaryDistinctKeys);
    if (const auto* text = json.string()) return *text;
    if (const auto* flag = json.boolean()) return std::int64_t{*flag}; // `boolean` converts it back
    if (json.isNull()) return {};
    return convertNumber(json);
}

const Config& Config::operator[](const Text& name) const {
    static const Config null;
    const Dictionary* members = dictionary();
    if (!members) return null;
    auto found = members->find(name);
    if (found == members->end()) found = members->find(uncamelCase(name));
    return found == members->end() ? null : found->second;
}

std::optional<Config> Config::member(const Text& name) const {
    if (!dictionary()) return std::nullopt;
    return (*this)[name]; // a missing member counts as null, as in operator[]
}

Config::Text Config::uncamelCase(const Text& name) {
    using platform::codepoints::Category;
    std::string result;
    bool first = true, afterCapital = false;
    for (char32_t codePoint : platform::utf8::codePoints(name.string())) {
        const Category category = platform::codepoints::category(codePoint);
        const bool capital = category == Category::uppercaseLetter || category == Category::titlecaseLetter;
        std::string letter;
        platform::utf8::append(letter, codePoint);
        if (capital && !first && !afterCapital) result += '_';
        result += capital ? platform::text::lowercased(letter) : letter;
        first = false;
        afterCapital = capital;
    }
    return result;
}

std::optional<std::string> Config::string() const {
    if (const auto* text = std::get_if<Text>(&value_)) return text->string();
    return std::nullopt;
}

std::optional<std::int64_t> Config::integer() const {
    if (const auto* number = std::get_if<std::int64_t>(&value_)) return *number;
    return std::nullopt;
}

std::optional<float> Config::floating() const {
    if (const auto* number = std::get_if<float>(&value_)) return *number;
    if (auto number = integer()) return static_cast<float>(*number);
    return std::nullopt;
}

std::optional<bool> Config::boolean() const {
    if (const auto* flag = std::get_if<bool>(&value_)) return *flag;
    if (auto number = integer()) return *number == 1;
    if (auto text = string()) {
        const std::string lower = platform::text::lowercased(*text);
        if (lower == "true" || lower == "t" || lower == "1") return true;
        if (lower == "false" || lower == "f" || lower == "0") return false;
    }
    return std::nullopt;
}

const Config::Array* Config::array() const {
    const auto* array = std::get_if<std::shared_ptr<const Array>>(&value_);
    return array ? array->get() : nullptr;
}

const Config::Dictionary* Config::dictionary() const {
    const auto* dictionary = std::get_if<std::shared_ptr<const Dictionary>>(&value_);
    return dictionary ? dictionary->get() : nullptr;
}

std::optional<Config::Token> Config::token() const {
    if (const auto* token = std::get_if<Token>(&value_)) return *token;
    const Array* pair = array();
    if (!pair || pair->size() != 2) return std::nullopt;
    auto text = (*pair)[0].string();
    auto id = (*pair)[1].integer();
    if (!text || !id || *id < 0) return std::nullopt;
    return Token{static_cast<std::uint64_t>(*id), *text};
}

// Returns the strings in an array.
std::optional<std::vector<std::string>> Config::get() const {
    const Array* values = array();
    if (!values) return std::nullopt;
    std::vector<std::string> texts;
    for (const Config& value : *values)
        if (auto text = value.string()) texts.push_back(std::move(*text));
    return texts;
}

bool Config::operator==(const Config& other) const {
    // If one side is a Boolean, the other one is converted to a Boolean.
    const bool isFlag = std::holds_alternative<bool>(value_);
    if (isFlag || std::holds_alternative<bool>(other.value_)) {
        const auto converted = (isFlag ? other : *this).boolean();
        return converted && *converted == std::get<bool>(isFlag ? value_ : other.value_);
    }
    if (value_.index() != other.value_.index()) {
        const auto mine = floating(), theirs = other.floating();
        return mine && theirs && *mine == *theirs;
    }
    // Compares the contents of arrays and dictionaries, not the pointers to them.
    if (const Array* values = array()) return *values == *other.array();
    if (const Dictionary* members = dictionary()) return *members == *other.dictionary();
    return value_ == other.value_;
}

std::size_t Config::hash() const {
    if (isNull()) return 0;
    std::size_t payload = 0;
    if (const Array* values = array()) {
        for (const Config& value : *values) payload = combined(payload, value.hash());
    } else if (const Dictionary* members = dictionary()) {
        for (const auto& [name, value] : *members) payload ^= combined(std::hash<Text>()(name), value.hash());
    } else if (const auto* token = std::get_if<Token>(&value_)) {
        payload = combined(token->id, std::hash<std::string>()(token->text));
    } else if (const auto* text = std::get_if<Text>(&value_)) {
        payload = std::hash<Text>()(*text);
    } else if (const auto* flag = std::get_if<bool>(&value_)) {
        payload = *flag;
    } else if (auto whole = integer()) {
        payload = std::hash<std::int64_t>()(*whole);
    } else {
        payload = std::hash<float>()(*floating());
    }
    return combined(value_.index() + 1, payload);
}

// The outer brackets tell the type of the value, and the inner ones enclose its elements. So an array is
// written as [[1, 2]], a dictionary as {[a: 1]}, and an empty dictionary as {[:]}.
std::string Config::description() const {
    std::string list;
    if (const Array* values = array()) {
        for (const Config& value : *values) list += (list.empty() ? "" : ", ") + value.description();
        return "[[" + list + "]]";
    }
    if (const Dictionary* members = dictionary()) {
        for (const auto& [name, value] : *members)
            list += (list.empty() ? "" : ", ") + name.description() + ": " + value.description();
        return "{[" + (list.empty() ? ":" : list) + "]}";
    }
    if (auto text = string()) return '"' + *text + '"';
    if (const auto* flag = std::get_if<bool>(&value_)) return *flag ? "true" : "false";
    if (auto whole = integer()) return fmt::format("{}", *whole);
    if (auto number = floating()) return platform::numbers::toText(*number, /*keepsPointZero=*/true);
    if (const auto* token = std::get_if<Token>(&value_))
        return fmt::format("({}, {})", token->id, token->text);
    return "null";
}

Config Config::decode(const platform::Json& json) {
    if (const auto* flag = json.boolean()) return *flag;
    if (const auto* members = json.object()) return convertObject(*members, decode);
    if (const auto* values = json.array()) {
        if (values->size() == 2) { // may be [id, text], as `encode` writes a token
            const auto id = (*values)[0].wholeNumber();
            const auto* text = (*values)[1].string();
            if (id && *id >= 0 && text) return Token{static_cast<std::uint64_t>(*id), *text};
        }
        return convertArray(*values, decode);
    }
    return convertToBinaryDistinctKeys(json); // a string, a number or null
}

platform::Json Config::encode() const {
    if (const Array* values = array()) {
        platform::Json::Array list;
        for (const Config& value : *values) list.push_back(value.encode());
        return list;
    }
    if (const Dictionary* members = dictionary()) {
        platform::Json::Object object;
        for (const auto& [name, value] : *members) object.emplace_back(name.string(), value.encode());
        return object;
    }
    if (const auto* token = std::get_if<Token>(&value_))
        return platform::Json::array({static_cast<std::int64_t>(token->id), token->text});
    if (auto text = string()) return *text;
    if (const auto* flag = std::get_if<bool>(&value_)) return *flag;
    if (auto whole = integer()) return *whole;
    if (auto number = floating()) return *number;
    return nullptr;
}

} // namespace tensyl
