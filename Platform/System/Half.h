#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

namespace platform {

/// A half-precision float in memory; arithmetic happens in single precision. Rounds half to even.
struct Half {
    std::uint16_t bits = 0;

    Half() = default;
    explicit Half(float value);
    operator float() const;
    static constexpr Half fromBits(std::uint16_t bits) {
        Half half;
        half.bits = bits;
        return half;
    }
};
static_assert(sizeof(Half) == 2);

/// Whole runs, with the processor's own instructions where it has them.
void toHalf(const float* from, Half* to, std::size_t count);
void toFloat(const Half* from, float* to, std::size_t count);

} // namespace platform
