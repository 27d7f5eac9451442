#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <span>
#include <vector>

/// Filterbank features are centred on a window's mean. If the window was padded with silence, that mean is
/// wrong, and is corrected here.
namespace vantor::SilenceAwareFbank {

/// Returns whether each frame (25 ms every 10 ms, at 16 kHz) contains only zeros.
std::vector<bool> silentFrames(std::span<const float> audio, int frameCount);

/// Recentres features of shape [1, 1, bins, frames] on the frames that contain sound. Does nothing if all of
/// them do or none does, or for arrays of another shape or type.
void recenterOnSignal(const platform::MLMultiArray& features, const platform::MLMultiArray& audio);

} // namespace vantor::SilenceAwareFbank
