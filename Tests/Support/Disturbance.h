#pragma once

#include <atomic>

namespace test {

/// Whether something disturbed the test that isn't the fault of the code it tests.
inline std::atomic<bool> isDisturbed = false;

} // namespace test
