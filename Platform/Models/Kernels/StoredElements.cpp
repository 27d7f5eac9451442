#include "Platform/Models/Kernels/StoredElements.h"

#include "Platform/Models/Float16.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <type_traits>

namespace platform::network {
namespace {

/// Converts elements that may not be aligned. 64-bit integers are clamped to 32 bits.
template<typename From, typename To>
void convertUnaligned(const std::byte* data, To* to, std::int64_t count) {
    constexpr From lowest = std::is_signed_v<From> ? static_cast<From>(INT32_MIN) : From{0};
    for (std::int64_t i = 0; i < count; ++i) {
        From element;
        std::memcpy(&element, data + i * static_cast<std::int64_t>(sizeof(From)), sizeof(From));
        if constexpr (sizeof(From) > sizeof(To) && std::is_integral_v<To>)
            to[i] = static_cast<To>(std::clamp<From>(element, lowest, INT32_MAX));
        else
            to[i] = static_cast<To>(element);
    }
}

LAVENA_VECTORIZED void readFlags(const std::uint8_t* bytes, std::int64_t count, std::int32_t* to) {
    for (std::int64_t i = 0; i < count; ++i)
        for (int bit = 0; bit < 8; ++bit) to[8 * i + bit] = bytes[i] >> bit & 1;
}

} // namespace

void readBits(const std::byte* data, int bits, bool isSigned, std::int64_t first, std::int64_t count,
              std::int32_t* to) {
    // The first three branches are faster ways for the most common cases.
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(data);
    if (bits == 8 && !isSigned) {
        for (std::int64_t i = 0; i < count; ++i) to[i] = bytes[first + i];
    } else if (bits == 4 && !isSigned && first % 2 == 0 && count % 2 == 0) {
        for (std::int64_t i = 0; i < count / 2; ++i) {
            const std::uint8_t pair = bytes[first / 2 + i];
            to[2 * i] = pair & 15;
            to[2 * i + 1] = pair >> 4;
        }
    } else if (bits == 1 && !isSigned && first % 8 == 0 && count % 8 == 0) {
        readFlags(bytes + first / 8, count / 8, to);
    } else {
        for (std::int64_t i = 0; i < count; ++i) {
            const std::int64_t place = (first + i) * bits, shift = place % 8;
            unsigned window = bytes[place / 8];
            if (shift + bits > 8) window |= unsigned{bytes[place / 8 + 1]} << 8;
            const int value = static_cast<int>(window >> shift & ((1u << bits) - 1));
            const bool isNegative = isSigned && value >> (bits - 1) != 0;
            to[i] = isNegative ? value - (1 << bits) : value;
        }
    }
}

void readElements(const std::byte* data, ElementType element, std::int64_t first, std::int64_t count,
                  void* to) {
    const int bits = bitsOf(element);
    const std::byte* const from = bits < 8 ? data : data + first * (bits / 8);
    float* const reals = static_cast<float*>(to);
    auto* const integers = static_cast<std::int32_t*>(to);
    switch (element) {
    case ElementType::fp16:
        if (reinterpret_cast<std::uintptr_t>(from) % alignof(Float16) == 0)
            return convert(reinterpret_cast<const Float16*>(from), reals, static_cast<std::size_t>(count));
        return convertUnaligned<Float16>(from, reals, count);
    case ElementType::bf16:
        for (std::int64_t i = 0; i < count; ++i) {
            std::uint16_t upperHalf = 0; // of a number in single precision
            std::memcpy(&upperHalf, from + 2 * i, sizeof upperHalf);
            reals[i] = std::bit_cast<float>(std::uint32_t{upperHalf} << 16);
        }
        return;
    case ElementType::fp32:
        return convertUnaligned<float>(from, reals, count);
    case ElementType::fp64:
        return convertUnaligned<double>(from, reals, count);
    case ElementType::boolean:
        for (std::int64_t i = 0; i < count; ++i) integers[i] = from[i] != std::byte{0};
        return;
    case ElementType::int8:
        return convertUnaligned<std::int8_t>(from, integers, count);
    case ElementType::int16:
        return convertUnaligned<std::int16_t>(from, integers, count);
    case ElementType::uint16:
        return convertUnaligned<std::uint16_t>(from, integers, count);
    case ElementType::int32:
        return convertUnaligned<std::int32_t>(from, integers, count);
    case ElementType::uint32:
        return convertUnaligned<std::uint32_t>(from, integers, count);
    case ElementType::int64:
        return convertUnaligned<std::int64_t>(from, integers, count);
    case ElementType::uint64:
        return convertUnaligned<std::uint64_t>(from, integers, count);
    case ElementType::int4:
        return readBits(data, bits, /*isSigned*/ true, first, count, integers);
    case ElementType::uint1:
    case ElementType::uint2:
    case ElementType::uint3:
    case ElementType::uint4:
    case ElementType::uint6:
    case ElementType::uint8:
        return readBits(data, bits, /*isSigned*/ false, first, count, integers);
    case ElementType::string:
        throw MLModelError(MLModelError::Reason::damaged,
                           "The model uses a string where a number is needed.");
    }
}

} // namespace platform::network
