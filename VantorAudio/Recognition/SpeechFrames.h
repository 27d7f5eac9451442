#pragma once

#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <map>
#include <span>
#include <string>

/// Helpers for recognisers of whole recordings, whose networks pass on sound as frames: an array
/// [1, frames, width]. Functions throw MLModelError, and ASRError `processingFailed` if a network returns
/// something else.
namespace vantor::SpeechFrames {

using Inputs = std::map<std::string, platform::MLFeatureValue>;

/// Runs the network and returns the output `name`. `network` is for error messages.
platform::MLMultiArray predict(const platform::MLModel& model, const Inputs& inputs, const std::string& name,
                               const std::string& network);

/// Returns `count` frames from `first` on, without copying them.
platform::MLMultiArray slice(const platform::MLMultiArray& frames, std::int64_t first, std::int64_t count);
/// Returns the first `count` frames as floats, followed by zeros up to `length` frames.
platform::MLMultiArray padded(const platform::MLMultiArray& frames, std::int64_t count, std::int64_t length);

/// A network may accept only certain input lengths, given in ascending order. Returns the smallest one that
/// holds the frames, or the greatest one if they don't fit.
std::int64_t inputLengthFor(std::span<const std::int64_t> lengths, std::int64_t frames);

/// Returns sound as the preprocessors expect it: an array [1, samples], scaled to the range of 16-bit
/// numbers.
platform::MLMultiArray waveform(std::span<const float> audio);
/// Runs the preprocessor on 16 kHz sound and returns frames of `width` values. `family` is the recogniser's
/// name for error messages.
platform::MLMultiArray features(const platform::MLModel& preprocessor, std::span<const float> audio,
                                std::int64_t width, const std::string& family);

} // namespace vantor::SpeechFrames
