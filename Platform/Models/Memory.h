#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform::network {

/// Allocates memory aligned to 64 bytes, not initialised. Throws `std::bad_alloc`.
std::shared_ptr<void> allocate(std::size_t bytes);
/// How many allocations have failed so far. If it rises, release what is only cached.
std::uint64_t failedAllocations();

} // namespace platform::network
