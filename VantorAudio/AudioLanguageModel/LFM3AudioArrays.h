#pragma once

#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <map>
#include <string>

namespace vantor {

/// The arrays for the inputs and outputs of the audio language model's networks. They are created once and
/// overwritten by every call.
namespace LFM3AudioArrays {

using Arrays = std::map<std::string, platform::MLMultiArray>;

/// Returns an array of zeros for every input. Its elements are int32 if the model requires it, otherwise half
/// precision.
Arrays zeroInputs(const platform::MLModelDescription& model);
/// Returns an array for every output, into which the model can write it. Throws LFM3AudioError `invalidModel`
/// for an output without a fixed shape, or with other elements than int32 and half precision.
Arrays outputBackings(const platform::MLModelDescription& model);

/// Returns the array with this name. Throws LFM3AudioError `invalidModel` if there is none.
const platform::MLMultiArray& tensor(const Arrays& arrays, const std::string& name);
/// Throws LFM3AudioError `invalidModel` if the array has fewer than `values` elements, or isn't of this type.
/// Accepts a missing array, because not every model has all of them.
void requireCapacity(const Arrays& arrays, const std::string& name, std::int64_t values,
                     platform::MLMultiArrayDataType type = platform::MLMultiArrayDataType::float16);

} // namespace LFM3AudioArrays

/// The inputs of a network. Some of the arrays are replaced between calls.
class LFM3AudioInputs : public platform::MLFeatureProvider {
public:
    explicit LFM3AudioInputs(const LFM3AudioArrays::Arrays& arrays) : arrays_(arrays) {}

    std::set<std::string> featureNames() const override;
    std::optional<platform::MLFeatureValue> featureValue(const std::string& name) const override;
    void set(const std::string& name, const platform::MLMultiArray& array) {
        arrays_.insert_or_assign(name, array);
    }

private:
    LFM3AudioArrays::Arrays arrays_;
};

} // namespace vantor
