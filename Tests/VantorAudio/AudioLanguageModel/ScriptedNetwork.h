#pragma once

#include "Platform/Models/MLModel.h"

#include <map>
#include <memory>
#include <string>
#include <utility>

/// Describes an input, output or state of a network that a test writes in C++.
inline void declare(std::map<std::string, platform::MLFeatureDescription>& features, const std::string& name,
                    platform::MLMultiArray::Shape shape,
                    platform::MLMultiArrayDataType type = platform::MLMultiArrayDataType::float16) {
    features[name].multiArrayConstraint =
        platform::MLMultiArrayConstraint{.shape = std::move(shape), .dataType = type};
}

/// What such a network returns.
inline platform::MLModel::Features features(std::map<std::string, platform::MLFeatureValue> values) {
    return std::make_shared<platform::MLDictionaryFeatureProvider>(std::move(values));
}
