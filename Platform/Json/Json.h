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

class JsonError : public Error {
public:
    enum class Case {
        syntax, ///< not JSON: ill-formed text or UTF-8, a repeated key, too deep, trailing text
        missingKey,
        nullValue, ///< null where a value is required
        wrongType,
        notFinite, ///< a NaN or an infinity can't be written
    };
    JsonError(Case kind, std::string path, const std::string& message)
        : Error(message), kind(kind), path(std::move(path)) {}

    Case kind;
    std::string path; ///< where: "models[2].name"; empty for the root
};

/// A JSON value that keeps whole numbers, fractions and Booleans apart. An object keeps the order of its
/// keys; `find` goes through them one by one, so make a map of an object with thousands.
class Json {
public:
    using Array = std::vector<Json>;
    using Member = std::pair<std::string, Json>;
    using Object = std::vector<Member>;

    Json() = default; ///< null
    Json(std::nullptr_t) {}
    /// Only a bool: a pointer doesn't become true.
    template<std::same_as<bool> Boolean>
    Json(Boolean value) : value_(value) {}
    /// A value above 2^63 - 1 becomes a fraction, as it would when read.
    template<std::integral Integer>
    requires(!std::same_as<Integer, bool> && !std::same_as<Integer, char>) Json(Integer value) {
        if (std::in_range<std::int64_t>(value))
            value_ = static_cast<std::int64_t>(value);
        else
            value_ = static_cast<double>(value);
    }
    Json(double value) : value_(value) {}
    Json(float value); ///< keeps the 32-bit value's shortest digits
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
    const bool* boolean() const { return std::get_if<bool>(&value_); }
    /// A whole number as it stood in the text, without fraction or exponent, within 64 signed bits.
    const std::int64_t* integer() const { return std::get_if<std::int64_t>(&value_); }
    const double* fraction() const { return std::get_if<double>(&value_); }
    const std::string* string() const { return std::get_if<std::string>(&value_); }
    const Array* array() const { return std::get_if<Array>(&value_); }
    const Object* object() const { return std::get_if<Object>(&value_); }
    Array* array() { return std::get_if<Array>(&value_); }
    Object* object() { return std::get_if<Object>(&value_); }

    /// Any number as a double. Never a Boolean.
    std::optional<double> number() const;
    /// A number without a fraction that fits: 480 and 480.0, not 480.5.
    std::optional<std::int64_t> wholeNumber() const;

    /// The member of an object; null pointer when this is no object or has no such key.
    const Json* find(std::string_view key) const;
    /// Adds or replaces a member; null becomes an object first.
    void set(std::string key, Json value);

    /// Objects are equal whatever the order of their keys.
    bool operator==(const Json& other) const;

    enum class RepeatedKeys {
        refused,
        allowed, ///< all members stay; `find` gives the first
    };
    /// Strict, since some of it comes from the network: unique keys, at most 512 levels, valid UTF-8, numbers
    /// that a double can hold, nothing behind the value. A byte-order mark in front is skipped. Throws
    /// JsonError.
    static Json parse(std::string_view text, RepeatedKeys repeatedKeys = RepeatedKeys::refused);
    /// The same for the value at the start of a text, which loses it; anything may follow.
    static Json takeFirst(std::string_view& text, RepeatedKeys repeatedKeys = RepeatedKeys::refused);

    struct Style {
        bool pretty = false;     ///< two blanks a level, `"key" : value`
        bool sortedKeys = false; ///< by their UTF-8 bytes
        bool escapeSlashes = false;
    };
    /// Shortest floats, whole ones without ".0". Throws JsonError for NaN and infinities.
    std::string write(Style style) const;
    std::string write() const { return write(Style{}); }

private:
    std::variant<std::monostate, bool, std::int64_t, double, std::string, Array, Object> value_;
};

/// Reads a record out of an object, strictly: a missing key, null and a wrong type are three different
/// failures. T is bool, int, std::int64_t, double, float, std::string, Json, or a vector of these.
///
///     JsonRecord record(json);
///     settings.activeFrom = record.valueOr("activeFrom", 480);
///     meeting.id = record.required<std::int64_t>("id");
class JsonRecord {
public:
    /// Throws `wrongType` when the value is no object. The object must outlive the record.
    explicit JsonRecord(const Json& object, std::string path = "");
    explicit JsonRecord(Json&&, std::string = "") = delete;

    bool has(std::string_view key) const;
    template<class T>
    T required(std::string_view key) const;
    /// Nothing for a missing key or null; a wrong type throws.
    template<class T>
    std::optional<T> optional(std::string_view key) const;
    template<class T>
    T valueOr(std::string_view key, T otherwise) const {
        auto value = optional<T>(key);
        return value ? std::move(*value) : std::move(otherwise);
    }
    /// Nested records. `record` throws like `required`, `records` needs an array of objects.
    JsonRecord record(std::string_view key) const;
    std::vector<JsonRecord> records(std::string_view key) const;

private:
    const Json* object_;
    std::string path_;
};

} // namespace platform
