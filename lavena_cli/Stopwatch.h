#pragma once

#include "Platform/System/Date.h"

namespace lavena::cli {

/// Measures the seconds since its creation.
class Stopwatch {
public:
    double seconds() const { return platform::clocks::steadySeconds() - start_; }

private:
    double start_ = platform::clocks::steadySeconds();
};

} // namespace lavena::cli
