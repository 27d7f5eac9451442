#pragma once

#include "Platform/Models/MLModel.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <algorithm>
#include <functional>
#include <map>
#include <numeric>
#include <string>

/// Networks written as functions, and a recording that shows where each of its samples goes.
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
using Outputs = std::map<std::string, platform::MLFeatureValue>;
using Shapes = std::map<std::string, MLMultiArray::Shape>;

inline MLMultiArray zeros(MLMultiArray::Shape shape) {
    return {std::move(shape), platform::MLMultiArrayDataType::float32};
}

inline std::map<std::string, platform::MLFeatureDescription> described(const Shapes& shapes) {
    std::map<std::string, platform::MLFeatureDescription> descriptions;
    for (const auto& [name, shape] : shapes)
        descriptions[name].multiArrayConstraint = platform::MLMultiArrayConstraint{shape};
    return descriptions;
}

inline platform::MLModel makeModel(const Shapes& inputs, const Shapes& outputs,
                                   std::function<Outputs(const platform::MLFeatureProvider&)> function) {
    platform::MLModelDescription description;
    description.inputDescriptionsByName = described(inputs);
    description.outputDescriptionsByName = described(outputs);
    return {description, [function](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                return std::make_shared<platform::MLDictionaryFeatureProvider>(function(input));
            }};
}

} // namespace diarizationModels
