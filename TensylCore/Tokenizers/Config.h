#pragma once

#include "TensylCore/Tokenizers/BinaryDistinctString.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

namespace platform {
class Json;
}

namespace tensyl {

/// A value from a model's configuration files. Immutable and thread-safe; copies share their contents.
///
///     if (config["cleanUpTokenizationSpaces"].boolean().value_or(true)) ...
class Config {
public:
    using Dictionary = std::unordered_map<BinaryDistinctString, Config>;
    using Array = std::vector<Config>;
    /// A token of the vocabulary, with its id.
    struct Token {
        std::uint64_t id = 0;
        std::string text;
        bool operator==(const Token&) const = default;
    };
    /// A string, integer, Boolean, float, dictionary, array, token or null. The pointers are never null.
    using Data =
        std::variant<BinaryDistinctString, std::int64_t, bool, float, std::shared_ptr<const Dictionary>,
                     std::shared_ptr<const Array>, Token, std::monostate>;

    Config() : value_(std::monostate()) {} ///< null
    Config(BinaryDistinctString text) : value_(std::move(text)) {}
    Config(std::string_view text) : value_(BinaryDistinctString(text)) {}
    Config(const std::string& text) : value_(BinaryDistinctString(text)) {}
    Config(const char* text) : value_(BinaryDistinctString(text)) {}
    Config(std::int64_t number) : value_(number) {}
    Config(int number) : value_(std::int64_t{number}) {}
    Config(bool flag) : value_(flag) {}
    Config(float number) : value_(number) {}
    Config(double number) : value_(static_cast<float>(number)) {}
    Config(Token token) : value_(std::move(token)) {}
    Config(Array array);
    Config(Dictionary dictionary);
    static Config array(std::initializer_list<Config> values);
    /// If a key is repeated, the last value wins.
    static Config dictionary(std::initializer_list<std::pair<BinaryDistinctString, Config>> members);

    /// Converts JSON. Whole numbers become integers, even 2.0; true and false become the integers 1 and 0.
    static Config convertToBinaryDistinctKeys(const platform::Json& json);

    const Data& value() const { return value_; }
    bool isNull() const { return std::holds_alternative<std::monostate>(value_); }

    /// Returns the member with this name or, if there is none, with its snake_case form: "bosToken" also
    /// finds "bos_token". Returns null if there is neither, or if this isn't a dictionary.
    const Config& operator[](const BinaryDistinctString& name) const;
    /// Does the same as operator[], but returns nothing if this isn't a dictionary.
    std::optional<Config> member(const BinaryDistinctString& name) const;
    /// Turns "bosToken" into "bos_token", and "addBOSToken" into "add_bostoken".
    static BinaryDistinctString uncamelCase(const BinaryDistinctString& name);

    // These return nothing if the value has another type.
    std::optional<std::string> string() const;
    std::optional<std::int64_t> integer() const;
    std::optional<float> floating() const; ///< also converts integers
    /// Also converts integers, of which only 1 is true, and the texts "true", "t", "1", "false", "f" and "0"
    /// in upper or lower case.
    std::optional<bool> boolean() const;
    const Array* array() const;
    const Dictionary* dictionary() const;
    /// Also converts an array [text, id].
    std::optional<Token> token() const;
    /// Returns the strings in an array and skips other elements.
    std::optional<std::vector<std::string>> get() const;

    /// Compares loosely: 1 equals 1.0 and true, and true equals "t". Not transitive.
    bool operator==(const Config& other) const;
    std::size_t hash() const;
    std::string description() const;

    /// Reads what `encode` wrote. Booleans stay Booleans, unlike in `convertToBinaryDistinctKeys`.
    static Config decode(const platform::Json& json);
    platform::Json encode() const;

private:
    Data value_;
};

} // namespace tensyl
