#include "VantorAudio/AudioLanguageModel/LFM3AudioArrays.h"

#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"

#include <fmt/format.h>

namespace vantor {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace LFM3AudioArrays {

Arrays zeroInputs(const platform::MLModelDescription& model) {
    Arrays arrays;
    for (const auto& [name, feature] : model.inputDescriptionsByName)
        if (const auto& constraint = feature.multiArrayConstraint)
            arrays.emplace(name,
                           MLMultiArray(constraint->shape, constraint->dataType == MLMultiArrayDataType::int32
                                                               ? MLMultiArrayDataType::int32
                                                               : MLMultiArrayDataType::float16));
    return arrays;
}

Arrays outputBackings(const platform::MLModelDescription& model) {
    Arrays arrays;
    for (const auto& [name, feature] : model.outputDescriptionsByName) {
        const auto& constraint = feature.multiArrayConstraint;
        if (!constraint) continue;
        if (constraint->shape.empty())
            throw LFM3AudioError::invalidModel("output " + name + " has no static shape");
        // Apart from token numbers, which are integers, all outputs have half precision.
        if (constraint->dataType != MLMultiArrayDataType::int32 &&
            constraint->dataType != MLMultiArrayDataType::float16)
            throw LFM3AudioError::invalidModel("output " + name + " has an unsupported element type");
        arrays.emplace(name, MLMultiArray(constraint->shape, constraint->dataType));
    }
    return arrays;
}

const MLMultiArray& tensor(const Arrays& arrays, const std::string& name) {
    const auto found = arrays.find(name);
    if (found == arrays.end()) throw LFM3AudioError::invalidModel("missing tensor " + name);
    return found->second;
}

void requireCapacity(const Arrays& arrays, const std::string& name, std::int64_t values,
                     MLMultiArrayDataType type) {
    const auto found = arrays.find(name);
    if (found == arrays.end()) return; // not every model has this array
    if (found->second.dataType() != type)
        throw LFM3AudioError::invalidModel("tensor " + name + " has the wrong element type");
    if (found->second.count() < values)
        throw LFM3AudioError::invalidModel(
            fmt::format("tensor {} has {} values, {} needed", name, found->second.count(), values));
}

} // namespace LFM3AudioArrays

std::set<std::string> LFM3AudioInputs::featureNames() const {
    std::set<std::string> names;
    for (const auto& [name, array] : arrays_) names.insert(name);
    return names;
}

std::optional<platform::MLFeatureValue> LFM3AudioInputs::featureValue(const std::string& name) const {
    const auto found = arrays_.find(name);
    return found == arrays_.end() ? std::nullopt : std::optional<platform::MLFeatureValue>(found->second);
}

} // namespace vantor
