#pragma once

#include "Platform/Models/MLModelDescription.h"

#include <algorithm>

namespace platform {

/// Returns the constraint on the input or output called `name`; null if there is none or it isn't an array.
inline const MLMultiArrayConstraint*
arrayConstraint(const std::map<std::string, MLFeatureDescription>& features, const std::string& name) {
    const auto feature = features.find(name);
    if (feature == features.end() || !feature->second.multiArrayConstraint) return nullptr;
    return &*feature->second.multiArrayConstraint;
}

/// Whether an array may have that shape. In a size range, an upper bound of -1 allows any size.
inline bool allows(const MLMultiArrayConstraint& constraint, const std::vector<std::int64_t>& shape) {
    if (shape == constraint.shape) return true;
    if (!constraint.enumeratedShapes.empty())
        return std::ranges::find(constraint.enumeratedShapes, shape) != constraint.enumeratedShapes.end();
    return !constraint.sizeRanges.empty() &&
           std::ranges::equal(shape, constraint.sizeRanges, [](std::int64_t size, const auto& range) {
               return size >= range.lowerBound && (range.upperBound < 0 || size <= range.upperBound);
           });
}

} // namespace platform
