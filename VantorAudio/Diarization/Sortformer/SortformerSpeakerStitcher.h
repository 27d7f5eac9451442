#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vantor::SortformerSpeakerStitcher {

/// Matches the speakers of a window with those of the recording so far. The network processes a recording in
/// overlapping windows, and may give a speaker another slot (column of its output) in each. Returns, for each
/// slot of the window, the same speaker's slot in the recording. `global` holds the recording's probabilities
/// from the window's start on, frame by frame. Compares the first `frames` frames of both lists; if this is
/// 0, slots stay the same.
std::vector<std::int64_t> alignment(std::span<const float> global, std::span<const float> window,
                                    std::int64_t frames, std::int64_t numSpeakers);

} // namespace vantor::SortformerSpeakerStitcher
