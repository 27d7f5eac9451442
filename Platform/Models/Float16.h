#pragma once

#include <cstddef>

namespace platform {

/// Half-precision number. Arithmetic on single values goes through float by itself; use the functions below
/// for whole arrays, they are many times faster.
using Float16 = _Float16;

void convert(const Float16* from, float* to, std::size_t count);
void convert(const float* from, Float16* to, std::size_t count);

} // namespace platform
