#pragma once

#include "Platform/Models/Program/Program.h"

#include <cstddef>
#include <cstdint>

namespace platform::network {

/// Reads `count` elements of a constant, from index `first` on, in the form that kernels use. Floating-point
/// types become `float`, everything else `std::int32_t`. 64-bit integers are clamped to 32 bits.
void readElements(const std::byte* data, ElementType element, std::int64_t first, std::int64_t count,
                  void* to);

/// Does the same for integers of up to 8 bits, which are packed from the lowest bit up.
void readBits(const std::byte* data, int bits, bool isSigned, std::int64_t first, std::int64_t count,
              std::int32_t* to);

} // namespace platform::network
