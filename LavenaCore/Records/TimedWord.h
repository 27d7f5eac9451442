#pragma once

#include <string>

namespace lavena {

/// A recognised word, including the space in front of it, if any. Times are as in Segment.
struct TimedWord {
    std::string text;
    double start = 0, end = 0;

    bool operator==(const TimedWord&) const = default;
};

} // namespace lavena
