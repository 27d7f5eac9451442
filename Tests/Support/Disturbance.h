#pragma once

#include <atomic>

namespace test {

/// Whether something went wrong during the test that is no fault of what it tests.
inline std::atomic<bool> isDisturbed = false;

} // namespace test
