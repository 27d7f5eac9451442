#pragma once

#include "LavenaCore/Records/Speaker.h"
#include "LavenaCore/Records/TimedWord.h"

#include <cstdint>
#include <string>
#include <vector>

namespace lavena {

/// One stored utterance. Times are seconds from the start of the meeting, everywhere.
struct Segment {
    std::int64_t id = 0; ///< grows in the order of storing
    std::int64_t meetingId = 0;
    double start = 0, end = 0;
    Speaker speaker = Speaker::me;
    std::string text;

    bool operator==(const Segment&) const = default;
};

/// An utterance on its way into the database.
struct NewSegment {
    std::int64_t meetingId = 0;
    double start = 0, end = 0;
    Speaker speaker = Speaker::me;
    std::string text;
    std::vector<TimedWord> words; ///< in spoken order; may be empty

    bool operator==(const NewSegment&) const = default;
};

} // namespace lavena
