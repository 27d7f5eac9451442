#pragma once

#include <string>

namespace lavena {

/// A recognised word, with any space in front of it. Times are in seconds from the start of the meeting.
struct TimedWord {
    std::string text;
    double start = 0, end = 0;

    bool operator==(const TimedWord&) const = default;
};

} // namespace lavena
