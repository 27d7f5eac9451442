#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vantor::SortformerSpeakerStitcher {

/// Finds the speakers of a window among those of the recording so far. Returns, for each slot of the window,
/// the slot of the same speaker in the recording. For this, compares the probabilities in the `frames` that
/// both have in common. They are stored frame by frame. If there are none, the slots stay the same.
std::vector<std::int64_t> alignment(std::span<const float> global, std::span<const float> window,
                                    std::int64_t frames, std::int64_t numSpeakers);

} // namespace vantor::SortformerSpeakerStitcher
