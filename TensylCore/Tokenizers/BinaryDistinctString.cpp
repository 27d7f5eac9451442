#include "TensylCore/Tokenizers/BinaryDistinctString.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"

#include <fmt/format.h>

#include <stdexcept>

namespace tensyl {

namespace {

[[noreturn]] void throwOutOfBounds() { throw std::out_of_range("Index out of bounds"); }

} // namespace

// Despite its name, `bytes` contains 16-bit units.
BinaryDistinctCharacter::BinaryDistinctCharacter(std::string_view text)
    : bytes(platform::utf8::toUtf16(text)) {}

std::string BinaryDistinctCharacter::description() const {
    std::string units;
    for (char16_t unit : bytes) {
        if (!units.empty()) units += ", ";
        units += fmt::format("\"0x{:02X}\"", static_cast<unsigned>(unit));
    }
    return fmt::format("BinaryDistinctCharacter('{}', bytes: [{}])", platform::utf8::fromUtf16(bytes), units);
}

// "Binary distinct" means that two texts differ if their UTF-16 units do, even if they look the same.
BinaryDistinctString::BinaryDistinctString(std::string_view text) : value_(platform::utf8::toUtf16(text)) {}

BinaryDistinctString::BinaryDistinctString(const std::vector<BinaryDistinctCharacter>& characters) {
    for (const auto& character : characters) value_ += character.bytes;
}

std::string BinaryDistinctString::string() const { return platform::utf8::fromUtf16(value_); }

std::vector<BinaryDistinctCharacter> BinaryDistinctString::characters() const {
    const std::string text = string();
    std::vector<BinaryDistinctCharacter> characters;
    for (std::string_view character : platform::text::characters(text)) characters.emplace_back(character);
    return characters;
}

std::size_t BinaryDistinctString::index(std::size_t position, std::ptrdiff_t distance) const {
    const std::ptrdiff_t result = static_cast<std::ptrdiff_t>(position) + distance;
    if (result < 0 || static_cast<std::size_t>(result) > count()) throwOutOfBounds();
    return static_cast<std::size_t>(result);
}

// Unlike the function above, this only checks that the result doesn't exceed the limit.
std::optional<std::ptrdiff_t> BinaryDistinctString::index(std::ptrdiff_t position, std::ptrdiff_t distance,
                                                          std::ptrdiff_t limit) {
    if (position + distance > limit) return std::nullopt;
    return position + distance;
}

BinaryDistinctString BinaryDistinctString::slice(std::size_t begin, std::size_t end) const {
    auto all = characters();
    if (begin > end || end > all.size()) throwOutOfBounds();
    BinaryDistinctString result;
    for (std::size_t i = begin; i < end; ++i) result.value_ += all[i].bytes;
    return result;
}

BinaryDistinctString BinaryDistinctString::lowercased() const { return platform::text::lowercased(string()); }

// Unlike operator==, this also finds texts whose accents are encoded differently.
BinaryDistinctString BinaryDistinctString::replacingOccurrences(const BinaryDistinctString& what,
                                                                const BinaryDistinctString& with) const {
    return platform::text::replacingEquivalent(string(), what.string(), with.string());
}

} // namespace tensyl
