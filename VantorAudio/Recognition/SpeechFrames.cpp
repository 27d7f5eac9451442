#include "VantorAudio/Recognition/SpeechFrames.h"

#include "Platform/Audio/SampleConverter.h"
#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <algorithm>
#include <cstddef>
#include <utility>

namespace vantor {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

MLMultiArray SpeechFrames::predict(const platform::MLModel& model, const Inputs& inputs,
                                   const std::string& name, const std::string& network) {
    auto result = model.prediction(platform::MLDictionaryFeatureProvider(inputs))->multiArray(name);
    if (!result) throw ASRError::processingFailed(network + " produced no `" + name + "`");
    return *std::move(result);
}

MLMultiArray SpeechFrames::slice(const MLMultiArray& frames, std::int64_t first, std::int64_t count) {
    const auto& shape = frames.shape();
    // `frames` is the output of a network, and callers ask for as many frames as its input had.
    const bool hasFrames = shape.size() == 3 && shape[0] == 1;
    if (!hasFrames || first < 0 || count < 0 || first > shape[1] - count)
        throw ASRError::processingFailed("A model produced fewer frames than expected");
    auto* const start = static_cast<std::byte*>(frames.dataPointer()) +
                        std::size_t(first * frames.strides()[1]) * platform::elementSize(frames.dataType());
    return {{frames.memory(), start}, {1, count, shape[2]}, frames.dataType(), frames.strides()};
}

MLMultiArray SpeechFrames::padded(const MLMultiArray& frames, std::int64_t count, std::int64_t length) {
    const MLMultiArray source = slice(frames, 0, count);
    MLMultiArray result({1, length, source.shape()[2]}, MLMultiArrayDataType::float32);
    slice(result, 0, count).copyFrom(source);
    return result;
}

std::int64_t SpeechFrames::inputLengthFor(std::span<const std::int64_t> lengths, std::int64_t frames) {
    const auto fitting = std::ranges::lower_bound(lengths, frames);
    return fitting == lengths.end() ? lengths.back() : *fitting;
}

MLMultiArray SpeechFrames::waveform(std::span<const float> audio) {
    constexpr float sampleScale = 32768; ///< 16-bit numbers range from -32768 to 32767
    MLMultiArray samples({1, std::ssize(audio)}, MLMultiArrayDataType::float32);
    const std::span values(samples.data<float>(), audio.size());
    std::ranges::copy(audio, values.begin());
    platform::replaceInvalidSamples(values);
    platform::scale(values, sampleScale);
    return samples;
}

MLMultiArray SpeechFrames::features(const platform::MLModel& preprocessor, std::span<const float> audio,
                                    std::int64_t width, const std::string& family) {
    const std::string network = family + " preprocessor";
    MLMultiArray features = predict(preprocessor, {{"waveform", waveform(audio)}}, "features", network);
    const auto& shape = features.shape();
    if (shape.size() != 3 || shape[0] != 1 || shape[2] != width)
        throw ASRError::processingFailed(network + " produced `features` in the wrong shape");
    return features;
}

} // namespace vantor
