#pragma once

#include "Platform/System/Error.h"

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace platform {

/// Thrown if a text isn't valid JSON, or if a value is missing or has the wrong type.
class JsonError : public Error {
public:
    enum class Case {
        syntax, ///< invalid JSON or UTF-8, a repeated key, too many levels, or trailing text
        missingKey,
        nullValue, ///< null where a value is required
        wrongType,
        notFinite, ///< a NaN or an infinity can't be written
    };
    JsonError(Case kind, std::string path, const std::string& message)
        : Error(message), kind(kind), path(std::move(path)) {}

    Case kind;
    std::string path; ///< where the value is, such as "models[2].name"; may be empty
};

/// A JSON value: null, a Boolean, a number, a string, an array or an object. Whole numbers and fractions are
/// separate types. An object keeps the order of its keys. `find` compares them one by one, so copy an object
/// with thousands of keys into a map.
class Json {
public:
    using Array = std::vector<Json>;
    using Member = std::pair<std::string, Json>;
    using Object = std::vector<Member>;

    Json() = default; ///< null
    Json(std::nullptr_t) {}
    /// Accepts only a bool, so that a pointer doesn't become true.
    template<std::same_as<bool> Boolean>
    Json(Boolean value) : value_(value) {}
    /// A value above 2^63 - 1 becomes a double, as it does when parsed.
    template<std::integral Integer>
    requires(!std::same_as<Integer, bool> && !std::same_as<Integer, char>) Json(Integer value) {
        if (std::in_range<std::int64_t>(value))
            value_ = static_cast<std::int64_t>(value);
        else
            value_ = static_cast<double>(value);
    }
    Json(double value) : value_(value) {}
    Json(float value); ///< keeps the shortest digits: 0.1f becomes 0.1
    Json(const char* text) : value_(std::string(text)) {}
    Json(std::string_view text) : value_(std::string(text)) {}
    Json(std::string text) : value_(std::move(text)) {}
    Json(Array array) : value_(std::move(array)) {}
    Json(Object object) : value_(std::move(object)) {}
    template<class T>
    Json(const std::vector<T>& values) : value_(Array(values.begin(), values.end())) {}
    static Json object(std::initializer_list<Member> members) { return Json(Object(members)); }
    static Json array(std::initializer_list<Json> values) { return Json(Array(values)); }

    bool isNull() const { return std::holds_alternative<std::monostate>(value_); }
    /// Each of these returns a null pointer if the value has another type.
    const bool* boolean() const { return std::get_if<bool>(&value_); }
    /// For a number that fits into 64 signed bits and was written without a fraction or an exponent.
    const std::int64_t* integer() const { return std::get_if<std::int64_t>(&value_); }
    /// For any other number, such as 1.5, 1.0 or 1e3.
    const double* fraction() const { return std::get_if<double>(&value_); }
    const std::string* string() const { return std::get_if<std::string>(&value_); }
    const Array* array() const { return std::get_if<Array>(&value_); }
    const Object* object() const { return std::get_if<Object>(&value_); }
    Array* array() { return std::get_if<Array>(&value_); }
    Object* object() { return std::get_if<Object>(&value_); }

    /// Returns any number as a double, or nullopt for other types, including Booleans.
    std::optional<double> number() const;
    /// Returns any whole number that fits into 64 signed bits: 480 and 480.0, but not 480.5.
    std::optional<std::int64_t> wholeNumber() const;

    /// Returns a member, or a null pointer if this isn't an object or has no such key.
    const Json* find(std::string_view key) const;
    /// Adds or replaces a member. Turns null into an object first.
    void set(std::string key, Json value);

    /// Ignores the order of keys in objects.
    bool operator==(const Json& other) const;

    enum class RepeatedKeys {
        refused,
        allowed, ///< keeps all members; `find` returns the first
    };
    /// Parses a JSON text. As some texts come from the network, it must be valid UTF-8, with unique keys, at
    /// most 512 levels, numbers that a double can hold, and nothing after the value. Skips a leading
    /// byte-order mark. Throws JsonError.
    static Json parse(std::string_view text, RepeatedKeys repeatedKeys = RepeatedKeys::refused);
    /// Parses only the first value of the text, by the same rules, and removes it from the text. Anything may
    /// follow it.
    static Json takeFirst(std::string_view& text, RepeatedKeys repeatedKeys = RepeatedKeys::refused);

    struct Style {
        bool pretty = false;        ///< one value per line, indented by two spaces per level
        bool sortedKeys = false;    ///< sorts the keys by their UTF-8 bytes
        bool escapeSlashes = false; ///< writes "\/" for "/"
    };
    /// Returns the value as JSON text. Numbers have as few digits as possible, and whole ones no ".0". Throws
    /// JsonError for NaN and infinities.
    std::string write(Style style) const;
    std::string write() const { return write(Style{}); }

private:
    std::variant<std::monostate, bool, std::int64_t, double, std::string, Array, Object> value_;
};

/// Reads the members of a JSON object and checks their types. A missing key, null and a wrong type are three
/// different errors. T is bool, int, std::int64_t, double, float, std::string, Json, or a vector of these.
///
///     JsonRecord record(json);
///     settings.activeFrom = record.valueOr("activeFrom", 480);
///     meeting.id = record.required<std::int64_t>("id");
class JsonRecord {
public:
    /// Throws `wrongType` if the value isn't an object. The object must outlive the record. `path` is its
    /// location, for error messages.
    explicit JsonRecord(const Json& object, std::string path = "");
    explicit JsonRecord(Json&&, std::string = "") = delete;

    bool has(std::string_view key) const;
    template<class T>
    T required(std::string_view key) const;
    /// Returns nullopt for a missing key or null, but throws for a wrong type.
    template<class T>
    std::optional<T> optional(std::string_view key) const;
    template<class T>
    T valueOr(std::string_view key, T fallback) const {
        auto value = optional<T>(key);
        return value ? std::move(*value) : std::move(fallback);
    }
    /// Returns the nested object with this key as a record. Throws like `required`.
    JsonRecord record(std::string_view key) const;
    /// Returns the objects of the array with this key as records. Throws like `required`.
    std::vector<JsonRecord> records(std::string_view key) const;

private:
    const Json* object_;
    std::string path_;
};

} // namespace platform
