#pragma once

#include "Platform/System/Path.h"

namespace test {

/// The folder `Resources` of the repository. A function, so that the compiler's cache serves every checkout.
platform::Path resources();
/// The folder `Tests`, for what tests alone need.
platform::Path testData();

} // namespace test
