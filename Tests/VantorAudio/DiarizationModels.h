#pragma once

#include "Platform/Models/MLModel.h"

#include <functional>
#include <map>
#include <string>

/// Networks written as functions.
namespace diarizationModels {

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
