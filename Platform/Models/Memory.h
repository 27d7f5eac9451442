#pragma once

#include <cstddef>
#include <memory>

namespace platform::network {

/// Memory aligned to 64 bytes, not initialized. Throws `std::bad_alloc`.
std::shared_ptr<void> allocate(std::size_t bytes);

} // namespace platform::network
