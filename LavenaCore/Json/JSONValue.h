#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace platform {
class Json;
}

namespace lavena {

/// A JSON value, for messages to and from AI services, local AI programs and MCP clients. All numbers are
/// doubles.
class JSONValue {
public:
    using Array = std::vector<JSONValue>;
    using Object = std::map<std::string, JSONValue, std::less<>>;

    JSONValue() = default; ///< null
    JSONValue(std::nullptr_t) {}
    template<std::same_as<bool> Boolean> ///< only for bool; otherwise, pointers would convert to true
    JSONValue(Boolean value) : value_(value) {}
    template<class Number>
    requires((std::integral<Number> || std::floating_point<Number>)&&!std::same_as<Number, bool> &&
             !std::same_as<Number, char>) JSONValue(Number value)
        : value_(static_cast<double>(value)) {}
    JSONValue(const char* text) : value_(std::string(text)) {}
    JSONValue(std::string_view text) : value_(std::string(text)) {}
    JSONValue(std::string text) : value_(std::move(text)) {}
    JSONValue(Array array) : value_(std::move(array)) {}
    JSONValue(Object object) : value_(std::move(object)) {}
    /// If a key is repeated, its last value counts.
    static JSONValue object(std::initializer_list<std::pair<std::string, JSONValue>> members);
    static JSONValue array(std::initializer_list<JSONValue> values) { return Array(values); }

    bool isNull() const { return std::holds_alternative<std::monostate>(value_); }
    /// The following functions return the value if it has their type. Otherwise they return nothing or a null
    /// pointer: a text is never converted to a number, for example.
    std::optional<bool> boolValue() const;
    std::optional<double> doubleValue() const;
    std::optional<std::int64_t> intValue() const; ///< truncated towards zero; nothing if it doesn't fit
    const std::string* stringValue() const { return std::get_if<std::string>(&value_); }
    const Array* arrayValue() const { return std::get_if<Array>(&value_); }
    const Object* objectValue() const { return std::get_if<Object>(&value_); }
    std::string* stringValue() { return std::get_if<std::string>(&value_); }
    Array* arrayValue() { return std::get_if<Array>(&value_); }
    Object* objectValue() { return std::get_if<Object>(&value_); }

    /// Returns the member of an object, or a null pointer if this isn't an object or has no such key.
    const JSONValue* find(std::string_view key) const;
    /// Returns the text under that key, or a null pointer if there is none or it isn't text.
    const std::string* findText(std::string_view key) const;

    bool operator==(const JSONValue&) const = default;

    /// Throws platform::JsonError if the text isn't valid JSON.
    static JSONValue parse(std::string_view text);
    /// Returns null if the text isn't valid JSON.
    static JSONValue parseOrNull(std::string_view text);
    /// Returns the JSON text on one line, with sorted keys. Returns "null" if any number in it isn't finite.
    std::string serializedString() const;

private:
    std::variant<std::monostate, bool, double, std::string, Array, Object> value_;
};

} // namespace lavena
