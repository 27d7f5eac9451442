#pragma once

#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <map>
#include <string>

namespace vantor {

/// The input and output arrays of the audio language model's functions. They are created once and overwritten
/// by every call.
namespace LFM3AudioArrays {

using Arrays = std::map<std::string, platform::MLMultiArray>;

/// Returns a zeroed array for every input: int32 if the model requires it, otherwise half precision.
Arrays zeroInputs(const platform::MLModelDescription& model);
/// Returns the same for the outputs. Throws LFM3AudioError `invalidModel` for an output without a fixed shape
/// or of another type.
Arrays outputBackings(const platform::MLModelDescription& model);

/// Throws LFM3AudioError `invalidModel` if there is no such array.
const platform::MLMultiArray& tensor(const Arrays& arrays, const std::string& name);
/// Throws LFM3AudioError `invalidModel` if the array exists, but has fewer values or another type.
void requireCapacity(const Arrays& arrays, const std::string& name, std::int64_t values,
                     platform::MLMultiArrayDataType type = platform::MLMultiArrayDataType::float16);

} // namespace LFM3AudioArrays

/// The inputs of a function, some of which are replaced between calls.
class LFM3AudioInputs : public platform::MLFeatureProvider {
public:
    explicit LFM3AudioInputs(const LFM3AudioArrays::Arrays& arrays) : values_(arrays) {}

    std::set<std::string> featureNames() const override;
    std::optional<platform::MLFeatureValue> featureValue(const std::string& name) const override;
    void set(const std::string& name, const platform::MLMultiArray& array) {
        values_.insert_or_assign(name, array);
    }

private:
    LFM3AudioArrays::Arrays values_;
};

} // namespace vantor
