#pragma once

#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <map>
#include <span>
#include <string>

/// What recognisers of whole recordings hand from one of their networks to the next: frames of sound, [1,
/// frames, width]. Throws ASRError `processingFailed`, with the name of the network that gave something
/// else, and MLModelError.
namespace vantor::SpeechFrames {

using Inputs = std::map<std::string, platform::MLFeatureValue>;

/// Runs the network and returns one of the arrays that it gives. `network` is its name in messages.
platform::MLMultiArray output(const platform::MLModel& model, const Inputs& inputs, const std::string& name,
                              const std::string& network);

/// `count` frames from `first` on, in place.
platform::MLMultiArray part(const platform::MLMultiArray& frames, std::int64_t first, std::int64_t count);
/// The first `count` frames as floats, and zeros up to `length`.
platform::MLMultiArray padded(const platform::MLMultiArray& frames, std::int64_t count, std::int64_t length);

/// The first of the lengths that a network takes, in order, which holds so many frames, else the last.
std::int64_t fittingLength(std::span<const std::int64_t> lengths, std::int64_t frames);

/// Sound as front ends take it: [1, samples], as loud as 16-bit numbers.
platform::MLMultiArray waveform(std::span<const float> audio);
/// What a front end makes of sound at 16 kHz: frames of `width` values. `family` is the recogniser's name.
platform::MLMultiArray features(const platform::MLModel& preprocessor, std::span<const float> audio,
                                std::int64_t width, const std::string& family);

} // namespace vantor::SpeechFrames
