#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform::network {

/// Allocates memory aligned to 64 bytes, without initialising it. Throws `std::bad_alloc`.
std::shared_ptr<void> allocate(std::size_t bytes);
/// Returns how many calls of `allocate` have failed so far. If the number rises, free what is only cached.
std::uint64_t failedAllocations();

} // namespace platform::network
