#pragma once

#include "Platform/Models/MLFeatureProvider.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// The shapes and the element type that a model declares for an input, output or state. Inputs of another
/// element type are converted.
struct MLMultiArrayConstraint {
    struct SizeRange {
        std::int64_t lowerBound = 0;
        std::int64_t upperBound = -1; ///< the greatest size allowed; -1 for any
        bool operator==(const SizeRange&) const = default;
    };

    /// The required shape or, for a flexible input, the default. Usually empty for an output whose shape is
    /// known only after a prediction.
    std::vector<std::int64_t> shape;
    MLMultiArrayDataType dataType = MLMultiArrayDataType::float32;
    /// All allowed shapes, if only certain ones are allowed; otherwise empty. The default comes first.
    std::vector<std::vector<std::int64_t>> enumeratedShapes;
    /// The bounds of each dimension, if any size within bounds is allowed; otherwise empty.
    std::vector<SizeRange> sizeRanges;

    bool operator==(const MLMultiArrayConstraint&) const = default;
};

/// What a model declares about one of its inputs, outputs or states.
struct MLFeatureDescription {
    MLFeatureType type = MLFeatureType::multiArray;
    std::optional<MLMultiArrayConstraint> multiArrayConstraint; ///< empty if it isn't an array
    bool isOptional = false;
    double defaultValue = 0; ///< the value of every element if an optional input is omitted
};

/// What a model declares about itself, above all its inputs, outputs and states.
struct MLModelDescription {
    std::map<std::string, MLFeatureDescription> inputDescriptionsByName;
    std::map<std::string, MLFeatureDescription> outputDescriptionsByName;
    std::map<std::string, MLFeatureDescription> stateDescriptionsByName;
    /// Key-value pairs that the model's author attached.
    std::map<std::string, std::string> creatorDefinedMetadata;
    std::string shortDescription;
    std::string author;
    std::string version;
};

} // namespace platform
