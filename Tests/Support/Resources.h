#pragma once

#include "Platform/System/Path.h"

namespace test {

/// Returns the folder `Resources`. Only the function's own source file contains the path of the checkout, so
/// other checkouts can share the compiler's cache for all files that call it.
platform::Path resources();
/// Returns the `Tests` folder, for files that only tests need.
platform::Path testData();

} // namespace test
