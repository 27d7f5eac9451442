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

/// Estimates when each piece of text was said: roughly where the frames' weights (`alphas`) add up to 1. The
/// piece then gets the times of the nearest stretch of sound that isn't quiet, if there is one.
///
/// Frames last 60 ms, and `audio` is 16 kHz mono. A piece that ends in "@@" is joined with the next one.
/// Pieces without a time are left out.
std::vector<TimestampedSegment> decodeWithTimestamps(std::span<const std::string> pieces,
                                                     std::span<const float> alphas,
                                                     std::span<const float> audio);

/// Finds the frames that complete a token ("fire"). Adds up the frames' weights, and returns each index at
/// which the sum reaches `threshold`. Each time, the sum is then reduced by 1, the weight of a token. Unlike
/// ParaformerCif, returns no vectors for the tokens ("WoHidden": without hidden states).
std::vector<int> cifWoHiddenFireIndices(std::span<const float> alphas, float threshold);

} // namespace ParaformerTimestamps
} // namespace vantor
