#pragma once

#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <map>
#include <span>
#include <string>

/// The frames of sound, [1, frames, width], that recognisers of whole recordings pass between their networks.
/// Throws MLModelError, and ASRError `processingFailed` if a network returns something else.
namespace vantor::SpeechFrames {

using Inputs = std::map<std::string, platform::MLFeatureValue>;

/// Runs the network and returns the output `name`. `network` is for error messages.
platform::MLMultiArray predict(const platform::MLModel& model, const Inputs& inputs, const std::string& name,
                               const std::string& network);

/// Returns `count` frames from `first` on, without copying them.
platform::MLMultiArray slice(const platform::MLMultiArray& frames, std::int64_t first, std::int64_t count);
/// Returns the first `count` frames as floats, zero-padded to `length`.
platform::MLMultiArray padded(const platform::MLMultiArray& frames, std::int64_t count, std::int64_t length);

/// Returns the first of a network's ascending input lengths that holds the frames, or else the last one.
std::int64_t inputLengthFor(std::span<const std::int64_t> lengths, std::int64_t frames);

/// Returns sound as the preprocessors expect it: [1, samples], in the range of 16-bit numbers.
platform::MLMultiArray waveform(std::span<const float> audio);
/// Runs the preprocessor on 16 kHz sound; returns frames of `width` values. `family` names the recogniser.
platform::MLMultiArray features(const platform::MLModel& preprocessor, std::span<const float> audio,
                                std::int64_t width, const std::string& family);

} // namespace vantor::SpeechFrames
