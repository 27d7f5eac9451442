#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <span>
#include <vector>

/// Corrects the filterbank features (the loudness of frequency bands) of chunks that were padded with
/// silence. The network has subtracted from each feature its mean over the chunk, which the silence distorts.
namespace vantor::SilenceAwareFbank {

/// Returns whether each frame (25 ms every 10 ms, at 16 kHz) contains only zeros.
std::vector<bool> silentFrames(std::span<const float> audio, int frameCount);

/// Subtracts from features of shape [1, 1, bins, frames] their mean over the frames that contain sound. Does
/// nothing if all frames contain sound, if none does, or for arrays of another shape or type.
void recenterOnSignal(const platform::MLMultiArray& features, const platform::MLMultiArray& audio);

} // namespace vantor::SilenceAwareFbank
