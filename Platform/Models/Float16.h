#pragma once

#include <cstddef>

namespace platform {

/// A half-precision number: floating point in 16 bits. The compiler converts it to `float` for arithmetic. To
/// convert a whole array, call `convert`, which is many times faster than a loop.
using Float16 = _Float16;

void convert(const Float16* from, float* to, std::size_t count);
void convert(const float* from, Float16* to, std::size_t count);

} // namespace platform
