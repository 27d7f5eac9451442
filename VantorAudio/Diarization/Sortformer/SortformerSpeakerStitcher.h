#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vantor::SortformerSpeakerStitcher {

/// The slot of the recording for each slot of a window, by the frames that both have: one probability a slot,
/// frame after frame. Each as it is when there is nothing to compare.
std::vector<std::int64_t> alignment(std::span<const float> global, std::span<const float> window,
                                    std::int64_t frames, std::int64_t numSpeakers);

} // namespace vantor::SortformerSpeakerStitcher
