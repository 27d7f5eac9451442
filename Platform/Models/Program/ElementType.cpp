#include "Platform/Models/Program/Program.h"

#include <algorithm>
#include <iterator>

namespace platform::network {
namespace {

struct Element {
    std::string_view name;
    int bits;
};

/// In the order of `ElementType`.
constexpr Element elements[] = {{"fp16", 16},   {"fp32", 32},   {"fp64", 64},   {"bf16", 16},  {"int4", 4},
                                {"int8", 8},    {"int16", 16},  {"int32", 32},  {"int64", 64}, {"uint1", 1},
                                {"uint2", 2},   {"uint3", 3},   {"uint4", 4},   {"uint6", 6},  {"uint8", 8},
                                {"uint16", 16}, {"uint32", 32}, {"uint64", 64}, {"bool", 8},   {"string", 0}};
static_assert(std::size(elements) == static_cast<std::size_t>(ElementType::string) + 1);

const Element& of(ElementType type) { return elements[static_cast<std::size_t>(type)]; }

} // namespace

int bitsOf(ElementType type) { return of(type).bits; }
std::string_view nameOf(ElementType type) { return of(type).name; }

std::optional<ElementType> elementNamed(std::string_view name) {
    const auto found = std::ranges::find(elements, name, &Element::name);
    if (found == std::end(elements)) return std::nullopt;
    return static_cast<ElementType>(found - std::begin(elements));
}

bool isSignedInteger(ElementType type) { return type >= ElementType::int4 && type <= ElementType::int64; }
bool isReal(ElementType type) { return type <= ElementType::bf16; }

} // namespace platform::network
