#pragma once

#include <string>

namespace lavena {

/// A recognised word, with the blank in front of it if it has one. Times as in Segment.
struct TimedWord {
    std::string text;
    double start = 0, end = 0;

    bool operator==(const TimedWord&) const = default;
};

} // namespace lavena
