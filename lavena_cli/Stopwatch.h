#pragma once

#include "Platform/System/Date.h"

namespace lavena::cli {

/// Seconds since it was made.
class Stopwatch {
public:
    double seconds() const { return platform::clocks::steadySeconds() - start_; }

private:
    double start_ = platform::clocks::steadySeconds();
};

} // namespace lavena::cli
