#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vantor::SortformerSpeakerStitcher {

/// Returns the recording's slot for each slot of a window, by comparing the `frames` that both cover: one
/// probability per slot, frame by frame. Keeps the order if there is nothing to compare.
std::vector<std::int64_t> alignment(std::span<const float> global, std::span<const float> window,
                                    std::int64_t frames, std::int64_t numSpeakers);

} // namespace vantor::SortformerSpeakerStitcher
