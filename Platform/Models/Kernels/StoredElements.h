#pragma once

#include "Platform/Models/Program/Program.h"

#include <cstddef>
#include <cstdint>

namespace platform::network {

/// Elements of a constant, from `first` on, as kernels hold them: `float` for fractions and `std::int32_t`
/// for everything else, where numbers of 64 bits become the nearest one there is.
void readElements(const std::byte* data, ElementType element, std::int64_t first, std::int64_t count,
                  void* to);

/// The same for whole numbers of up to 8 bits, packed from the lowest bit up.
void readBits(const std::byte* data, int bits, bool isSigned, std::int64_t first, std::int64_t count,
              std::int32_t* to);

} // namespace platform::network
