#pragma once

#include "LavenaCore/Records/Speaker.h"
#include "LavenaCore/Records/TimedWord.h"

#include <cstdint>
#include <string>
#include <vector>

namespace lavena {

/// The stored text of one utterance. Times are always in seconds from the start of the meeting.
struct Segment {
    std::int64_t id = 0; ///< segments stored later have greater ids
    std::int64_t meetingId = 0;
    double start = 0, end = 0;
    Speaker speaker = Speaker::me;
    std::string text;

    bool operator==(const Segment&) const = default;
};

/// A segment that isn't stored yet.
struct NewSegment {
    std::int64_t meetingId = 0;
    double start = 0, end = 0;
    Speaker speaker = Speaker::me;
    std::string text;
    std::vector<TimedWord> words; ///< in spoken order; may be empty

    bool operator==(const NewSegment&) const = default;
};

} // namespace lavena
