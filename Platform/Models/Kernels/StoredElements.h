#pragma once

#include "Platform/Models/Program/Program.h"

#include <cstddef>
#include <cstdint>

namespace platform::network {

/// Reads elements of a constant, from `first` on, in the form that kernels use: `float` for floating-point
/// types and `std::int32_t` for everything else. 64-bit integers are clamped to 32 bits.
void readElements(const std::byte* data, ElementType element, std::int64_t first, std::int64_t count,
                  void* to);

/// The same for integers of up to 8 bits, packed from the lowest bit up.
void readBits(const std::byte* data, int bits, bool isSigned, std::int64_t first, std::int64_t count,
              std::int32_t* to);

} // namespace platform::network
