#pragma once

#include <compare>
#include <concepts>
#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tensyl {

/// One character as a person sees it, which may consist of several code points (a grapheme cluster). Equals
/// another one only if both are encoded in the same way.
struct BinaryDistinctCharacter {
    std::u16string bytes; ///< the character in UTF-16, despite the name

    BinaryDistinctCharacter() = default;
    BinaryDistinctCharacter(std::u16string units) : bytes(std::move(units)) {}
    BinaryDistinctCharacter(std::string_view text);
    BinaryDistinctCharacter(const char* text) : BinaryDistinctCharacter(std::string_view(text)) {}

    bool operator==(const BinaryDistinctCharacter&) const = default;
    std::string description() const;
};

/// A text that equals another one only if both are encoded in the same way, in UTF-16. "é" as a single code
/// unit is therefore distinct from "e" with a combining accent, although both look the same. Positions and
/// `count` are in characters.
class BinaryDistinctString {
public:
    BinaryDistinctString() = default;
    BinaryDistinctString(std::u16string units) : value_(std::move(units)) {}
    BinaryDistinctString(std::string_view text);
    BinaryDistinctString(const std::string& text) : BinaryDistinctString(std::string_view(text)) {}
    BinaryDistinctString(const char* text) : BinaryDistinctString(std::string_view(text)) {}
    BinaryDistinctString(const BinaryDistinctCharacter& character) : value_(character.bytes) {}
    BinaryDistinctString(const std::vector<BinaryDistinctCharacter>& characters);

    const std::u16string& value() const { return value_; }
    std::string string() const;
    std::string description() const { return string(); }

    std::size_t count() const { return characters().size(); }
    std::vector<BinaryDistinctCharacter> characters() const;

    /// Moves a position by a distance. Throws std::out_of_range if the result isn't between 0 and `count`.
    std::size_t index(std::size_t position, std::ptrdiff_t distance) const;
    /// Returns the sum of a position and a distance, or nothing if it exceeds the limit. Doesn't check
    /// whether the sum is negative.
    static std::optional<std::ptrdiff_t> index(std::ptrdiff_t position, std::ptrdiff_t distance,
                                               std::ptrdiff_t limit);
    /// Returns the characters from `begin` up to, but not including, `end`. Throws std::out_of_range.
    BinaryDistinctString slice(std::size_t begin, std::size_t end) const;
    BinaryDistinctString slice(std::size_t begin) const { return slice(begin, count()); }

    bool hasPrefix(const BinaryDistinctString& other) const { return value_.starts_with(other.value_); }
    bool hasSuffix(const BinaryDistinctString& other) const { return value_.ends_with(other.value_); }
    BinaryDistinctString lowercased() const;
    /// Replaces all occurrences of `what`. Unlike a comparison, also finds texts that are encoded differently
    /// but look the same, like the two forms of "é".
    BinaryDistinctString replacingOccurrences(const BinaryDistinctString& what,
                                              const BinaryDistinctString& with) const;

    friend BinaryDistinctString operator+(const BinaryDistinctString& a, const BinaryDistinctString& b) {
        return a.value_ + b.value_;
    }
    bool operator==(const BinaryDistinctString&) const = default;
    std::strong_ordering operator<=>(const BinaryDistinctString&) const = default;

private:
    std::u16string value_;
};

/// A type that can be converted to a BinaryDistinctString.
template<class Text>
concept StringConvertible = std::constructible_from<BinaryDistinctString, const Text&>;

/// Adds all entries of `other`. If the dictionary already has a key, its value becomes strategy(old, new).
template<class Dictionary, class Other, class Strategy>
requires StringConvertible<typename Other::key_type>
void merge(Dictionary& dictionary, const Other& other, Strategy strategy) {
    for (const auto& [key, value] : other) {
        auto [entry, added] = dictionary.try_emplace(BinaryDistinctString(key), value);
        if (!added) entry->second = strategy(entry->second, value);
    }
}
template<class Dictionary, class Other, class Strategy>
Dictionary merging(Dictionary dictionary, const Other& other, Strategy strategy) {
    merge(dictionary, other, strategy);
    return dictionary;
}

} // namespace tensyl

template<>
struct std::hash<tensyl::BinaryDistinctString> {
    std::size_t operator()(const tensyl::BinaryDistinctString& key) const {
        return std::hash<std::u16string>()(key.value());
    }
};
template<>
struct std::hash<tensyl::BinaryDistinctCharacter> {
    std::size_t operator()(const tensyl::BinaryDistinctCharacter& character) const {
        return std::hash<std::u16string>()(character.bytes);
    }
};
