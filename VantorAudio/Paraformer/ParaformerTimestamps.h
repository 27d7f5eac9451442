#pragma once

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// What was said from one time to another, in seconds from the beginning.
struct TimestampedSegment {
    double startTime = 0, endTime = 0;
    std::string text;
    bool operator==(const TimestampedSegment&) const = default;
};

namespace ParaformerTimestamps {

/// Estimates when each token was said: about where the weights of the frames (60 ms each) add up to one, and
/// there in the nearest stretch that isn't quiet. `audio` is 16 kHz mono. Pieces that end in "@@" are one
/// word with the next. Pieces for which there is no time are left out.
std::vector<TimestampedSegment> decodeWithTimestamps(std::span<const std::string> pieces,
                                                     std::span<const float> alphas,
                                                     std::span<const float> audio);

/// The positions at which the sum of the weights reaches `threshold`; each takes 1 from it.
std::vector<int> cifWoHiddenFireIndices(std::span<const float> alphas, float threshold);

} // namespace ParaformerTimestamps
} // namespace vantor
