#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform::network {

/// Memory aligned to 64 bytes, not initialized. Throws `std::bad_alloc`.
std::shared_ptr<void> allocate(std::size_t bytes);
/// How often that happened so far: time to give back what is only kept for later.
std::uint64_t refusedAllocations();

} // namespace platform::network
