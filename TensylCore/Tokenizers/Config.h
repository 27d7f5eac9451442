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
    /// Two texts are the same only if they are encoded in the same way.
    using Text = BinaryDistinctString;
    using Dictionary = std::unordered_map<Text, Config>;
    using Array = std::vector<Config>;
    /// A token of the vocabulary, with its id.
    struct Token {
        std::uint64_t id = 0;
        std::string text;
        bool operator==(const Token&) const = default;
    };
    /// A string, integer, Boolean, float, dictionary, array, token or null. The pointers are never null.
    using Data = std::variant<Text, std::int64_t, bool, float, std::shared_ptr<const Dictionary>,
                              std::shared_ptr<const Array>, Token, std::monostate>;

    Config() : value_(std::monostate()) {} ///< null
    Config(Text text) : value_(std::move(text)) {}
    Config(std::string_view text) : value_(Text(text)) {}
    Config(const std::string& text) : value_(Text(text)) {}
    Config(const char* text) : value_(Text(text)) {}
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
    static Config dictionary(std::initializer_list<std::pair<Text, Config>> members);

    /// Converts a JSON value. The keys of objects become BinaryDistinctStrings, hence the name. Whole numbers
    /// become integers, even 2.0. Booleans become the integers 1 and 0, which `boolean` converts back.
    static Config convertToBinaryDistinctKeys(const platform::Json& json);

    const Data& value() const { return value_; }
    bool isNull() const { return std::holds_alternative<std::monostate>(value_); }

    /// Returns the member with this name or, if there is none, with its snake_case form: "bosToken" also
    /// finds "bos_token". If there is neither, or if this isn't a dictionary, returns a value that `isNull`.
    const Config& operator[](const Text& name) const;
    /// Does the same as operator[], but returns std::nullopt if this isn't a dictionary.
    std::optional<Config> member(const Text& name) const;
    /// Turns "bosToken" into "bos_token". Of several capitals in a row, only the first begins a word, so
    /// "addBOSToken" becomes "add_bostoken".
    static Text uncamelCase(const Text& name);

    // These return nothing if the value has another type.
    std::optional<std::string> string() const;
    std::optional<std::int64_t> integer() const;
    std::optional<float> floating() const; ///< also converts integers
    /// Also converts integers, of which only 1 is true, and the texts "true", "t", "1", "false", "f" and "0"
    /// in upper or lower case.
    std::optional<bool> boolean() const;
    const Array* array() const;
    const Dictionary* dictionary() const;
    /// Also converts an array [text, id], as models' files have it.
    std::optional<Token> token() const;
    /// Returns the strings in an array, without its other elements. Returns nothing if this isn't an array.
    std::optional<std::vector<std::string>> get() const;

    /// Compares loosely: 1 equals 1.0 and true, and true equals "t". Not transitive.
    bool operator==(const Config& other) const;
    /// Not for hash tables: 1 and true are equal, but their hashes differ.
    std::size_t hash() const;
    std::string description() const;

    /// Reads what `encode` wrote. Booleans stay Booleans, unlike in `convertToBinaryDistinctKeys`.
    static Config decode(const platform::Json& json);
    platform::Json encode() const;

private:
    Data value_;
};

} // namespace tensyl
