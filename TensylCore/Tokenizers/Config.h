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

/// A value out of a model's configuration files. Never changes; copies share what they hold. Any thread.
///
///     if (config["cleanUpTokenizationSpaces"].boolean().value_or(true)) ...
class Config {
public:
    using Dictionary = std::unordered_map<BinaryDistinctString, Config>;
    using Array = std::vector<Config>;
    struct Token {
        std::uint64_t id = 0;
        std::string text;
        bool operator==(const Token&) const = default;
    };
    /// string, integer, boolean, floating, dictionary, array, token, null. Neither pointer is ever null.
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
    /// When a key repeats, the later value stays.
    static Config dictionary(std::initializer_list<std::pair<BinaryDistinctString, Config>> members);

    /// Whole numbers become integers, also 2.0; true and false become the integers 1 and 0.
    static Config convertToBinaryDistinctKeys(const platform::Json& json);

    const Data& value() const { return value_; }
    bool isNull() const { return std::holds_alternative<std::monostate>(value_); }

    /// The member of exactly this name, or else of its snake_case form; null when there is none or this is no
    /// dictionary.
    const Config& operator[](const BinaryDistinctString& name) const;
    /// The same, but nothing at all when this is no dictionary.
    std::optional<Config> member(const BinaryDistinctString& name) const;
    /// "bosToken" to "bos_token"; a run of capitals gets one underscore: "addBOSToken" to "add_bostoken".
    static BinaryDistinctString uncamelCase(const BinaryDistinctString& name);

    // Views: nothing for a value of another kind.
    std::optional<std::string> string() const;
    std::optional<std::int64_t> integer() const;
    std::optional<float> floating() const; ///< integers too
    /// Also from integers (only 1 is true) and from "true", "t", "1", "false", "f", "0" in any case.
    std::optional<bool> boolean() const;
    const Array* array() const;
    const Dictionary* dictionary() const;
    /// Also from [text, id].
    std::optional<Token> token() const;
    /// The texts of an array, other elements skipped.
    std::optional<std::vector<std::string>> get() const;

    /// Loose: 1 equals 1.0, true and (with true) "t". Not transitive.
    bool operator==(const Config& other) const;
    std::size_t hash() const;
    std::string description() const;

    /// Reads any value back, Booleans as Booleans; what can't be read becomes null.
    static Config decode(const platform::Json& json);
    platform::Json encode() const;

private:
    Data value_;
};

} // namespace tensyl
