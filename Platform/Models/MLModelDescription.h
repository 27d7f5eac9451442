#pragma once

#include "Platform/Models/MLFeatureProvider.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// What an array must look like to pass as an input, or will look like as an output.
struct MLMultiArrayConstraint {
    struct SizeRange {
        std::int64_t lowerBound = 0;
        std::int64_t upperBound = -1; ///< the greatest size allowed; -1 for any
        bool operator==(const SizeRange&) const = default;
    };

    /// The default shape of a flexible input. Empty for an output whose shape is known only after a
    /// prediction.
    std::vector<std::int64_t> shape;
    MLMultiArrayDataType dataType = MLMultiArrayDataType::float32;
    /// Filled when only certain shapes are allowed; the default is the first of them.
    std::vector<std::vector<std::int64_t>> enumeratedShapes;
    /// Filled, one a dimension, when any size within bounds is allowed.
    std::vector<SizeRange> sizeRanges;

    bool operator==(const MLMultiArrayConstraint&) const = default;
};

struct MLFeatureDescription {
    MLFeatureType type = MLFeatureType::multiArray;
    std::optional<MLMultiArrayConstraint> multiArrayConstraint;
    bool isOptional = false;
    double defaultValue = 0; ///< every element of an optional input that isn't given
};

/// What a model takes, gives and keeps, readable without a prediction.
struct MLModelDescription {
    std::map<std::string, MLFeatureDescription> inputDescriptionsByName;
    std::map<std::string, MLFeatureDescription> outputDescriptionsByName;
    std::map<std::string, MLFeatureDescription> stateDescriptionsByName;
    /// Whatever the model's maker attached, text to text.
    std::map<std::string, std::string> creatorDefinedMetadata;
    std::string shortDescription;
    std::string author;
    std::string version;
};

} // namespace platform
