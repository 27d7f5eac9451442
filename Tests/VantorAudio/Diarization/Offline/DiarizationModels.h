#pragma once

#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <algorithm>
#include <functional>
#include <numeric>

/// Networks written as functions, and a recording whose samples show their positions.
namespace diarizationModels {

/// Samples 1, 2, 3 and so on: louder than any sound.
class Ramp : public vantor::AudioSampleSource {
public:
    explicit Ramp(std::int64_t count) : count_(count) {}
    std::int64_t sampleCount() const override { return count_; }
    void copySamples(std::span<float> destination, std::int64_t offset) const override {
        const auto available = std::size_t(std::clamp<std::int64_t>(count_ - offset, 0, INT64_MAX));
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

/// Returns a model that accepts any input.
inline platform::MLModel makeModel(const Ports& inputs, const Ports& outputs,
                                   std::function<Outputs(const platform::MLFeatureProvider&)> function) {
    return {scripted::description(inputs, outputs),
            [function](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                return scripted::features(function(input));
            }};
}

} // namespace diarizationModels
