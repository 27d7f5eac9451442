#pragma once

#include <atomic>

namespace test {

/// Whether the test was disturbed by something other than the code it tests.
inline std::atomic<bool> isDisturbed = false;

} // namespace test
