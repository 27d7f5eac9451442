#pragma once

#include "Platform/System/Path.h"

namespace test {

/// Returns the folder `Resources`. A function, so that the compiler's cache serves every checkout.
platform::Path resources();
/// Returns the `Tests` folder, for files that only tests need.
platform::Path testData();

} // namespace test
