#pragma once

#include "Platform/Models/MLModelDescription.h"

namespace platform {

/// What a model says of the array with that name among its inputs or outputs. Null when it has none, or
/// something else than an array.
inline const MLMultiArrayConstraint*
arrayConstraint(const std::map<std::string, MLFeatureDescription>& features, const std::string& name) {
    const auto feature = features.find(name);
    return feature == features.end() || !feature->second.multiArrayConstraint
               ? nullptr
               : &*feature->second.multiArrayConstraint;
}

} // namespace platform
