#pragma once

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// A piece of text with its times, in seconds from the recording's start.
struct TimestampedSegment {
    double startTime = 0, endTime = 0;
    std::string text;
    bool operator==(const TimestampedSegment&) const = default;
};

namespace ParaformerTimestamps {

/// Estimates when each token was said: near the point where the frames' weights add up to 1, in the nearest
/// stretch that isn't quiet. Frames last 60 ms; `audio` is 16 kHz mono. A piece that ends in "@@" is joined
/// with the next. Pieces without a time are left out.
std::vector<TimestampedSegment> decodeWithTimestamps(std::span<const std::string> pieces,
                                                     std::span<const float> alphas,
                                                     std::span<const float> audio);

/// Returns the positions at which the sum of the weights reaches `threshold`; each subtracts 1 from the sum.
std::vector<int> cifWoHiddenFireIndices(std::span<const float> alphas, float threshold);

} // namespace ParaformerTimestamps
} // namespace vantor
