#pragma once

#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Diarization/Offline/SegmentationOutput.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <algorithm>
#include <functional>
#include <numeric>

/// Networks written as functions, speech drawn with a character per frame ("..###" is silence, then speech),
/// and a recording whose samples show their positions.
namespace diarizationModels {

/// The samples are 1, 2, 3 and so on, so a test can see which of them a network got.
class NumberedSamples : public vantor::AudioSampleSource {
public:
    explicit NumberedSamples(std::int64_t count) : count_(count) {}
    std::int64_t sampleCount() const override { return count_; }
    void copySamples(std::span<float> destination, std::int64_t offset) const override {
        const auto available = std::size_t(std::max<std::int64_t>(count_ - offset, 0));
        const auto copied = destination.first(std::min(destination.size(), available));
        std::iota(copied.begin(), copied.end(), float(offset + 1));
    }

private:
    std::int64_t count_;
};

using platform::MLMultiArray;
using Outputs = scripted::Answer;
using scripted::Ports;

inline MLMultiArray zeros(MLMultiArray::Shape shape) { return {std::move(shape), scripted::float32}; }

/// Returns a model that calls `function`. `inputs` and `outputs` only describe it; unlike scripted::model, it
/// doesn't check what it is given.
inline platform::MLModel makeModel(const Ports& inputs, const Ports& outputs,
                                   std::function<Outputs(const platform::MLFeatureProvider&)> function) {
    return {scripted::description(inputs, outputs),
            [function](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                return scripted::features(function(input));
            }};
}

/// Returns a network that projects each embedding to its first 128 values. Adds the number of embeddings in
/// each prediction to `batches`.
inline platform::MLModel projection(std::vector<int>* batches = nullptr) {
    return makeModel({}, {}, [=](const platform::MLFeatureProvider& input) -> Outputs {
        const MLMultiArray embeddings = *input.multiArray("embeddings");
        const std::int64_t count = embeddings.shape()[0];
        if (batches) batches->push_back(int(count));
        const MLMultiArray rho = zeros({count, 128});
        for (std::int64_t i = 0; i < count; ++i)
            for (std::int64_t k = 0; k < 128; ++k) rho.set({i, k}, embeddings[{i, k}]);
        return {{"rho", rho}};
    });
}

/// Returns windows with up to three speakers, whose speech is drawn like "..###". By default, each window
/// begins where the one before ends.
inline vantor::SegmentationOutput windows(const std::vector<std::vector<std::string>>& speech,
                                          double frameSeconds, const std::vector<double>& offsets = {}) {
    const std::size_t frames = speech[0][0].size();
    vantor::SegmentationOutput output{.numChunks = int(speech.size()),
                                      .numFrames = int(frames),
                                      .numSpeakers = 3,
                                      .frameDuration = frameSeconds};
    for (std::size_t i = 0; i < speech.size(); ++i) {
        output.chunkOffsets.push_back(offsets.empty() ? double(i * frames) * frameSeconds : offsets[i]);
        platform::Matrix<float> weights(frames, 3);
        for (std::size_t speaker = 0; speaker < speech[i].size(); ++speaker)
            for (std::size_t frame = 0; frame < frames; ++frame)
                weights(frame, speaker) = speech[i][speaker][frame] == '#';
        output.speakerWeights.push_back(std::move(weights));
    }
    return output;
}

} // namespace diarizationModels
