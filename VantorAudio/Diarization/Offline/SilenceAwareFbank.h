#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <span>
#include <vector>

/// Corrects the filterbank features (the loudness of frequency bands) of windows that were padded with
/// silence. Each feature is centred on its mean over the window, which the silence has distorted.
namespace vantor::SilenceAwareFbank {

/// Returns whether each frame (25 ms every 10 ms, at 16 kHz) contains only zeros.
std::vector<bool> silentFrames(std::span<const float> audio, int frameCount);

/// Recentres features of shape [1, 1, bins, frames] on the frames that contain sound. Does nothing if that is
/// every frame or none, or for arrays of another shape or type.
void recenterOnSignal(const platform::MLMultiArray& features, const platform::MLMultiArray& audio);

} // namespace vantor::SilenceAwareFbank
