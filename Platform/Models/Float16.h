#pragma once

#include <cstddef>

namespace platform {

/// A half-precision number. The compiler does arithmetic on single values in float. To convert whole arrays,
/// use the functions below: they are many times faster.
using Float16 = _Float16;

void convert(const Float16* from, float* to, std::size_t count);
void convert(const float* from, Float16* to, std::size_t count);

} // namespace platform
