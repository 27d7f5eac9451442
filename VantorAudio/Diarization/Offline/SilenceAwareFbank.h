#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <span>
#include <vector>

/// Filterbank features are centred on a window's mean. Where a window was filled up with silence, that mean
/// is off; it is made good here.
namespace vantor::SilenceAwareFbank {

/// Whether each frame (25 ms every 10 ms, at 16 kHz) holds nothing but zeros.
std::vector<bool> silentFrames(std::span<const float> audio, int frameCount);

/// Centres each of the features [1, 1, bins, frames] anew, on the frames that hold sound. Changes nothing
/// where all do or none does, nor arrays of another shape or type.
void recenterOnSignal(const platform::MLMultiArray& features, const platform::MLMultiArray& audio);

} // namespace vantor::SilenceAwareFbank
