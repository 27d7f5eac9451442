#pragma once

#include "Platform/Models/MLModel.h"

#include <cstdint>
#include <map>
#include <string>

namespace vantor {

/// The arrays that the functions of the audio language model are fed with. They are made once and overwritten
/// by every call.
namespace LFM3AudioArrays {

using Arrays = std::map<std::string, platform::MLMultiArray>;

/// An array of zeros for every input: whole numbers where the model wants them, else half precision.
Arrays zeroInputs(const platform::MLModelDescription& model);
/// The same for outputs. Throws LFM3AudioError `invalidModel` for one without a fixed shape or of another
/// type.
Arrays outputBackings(const platform::MLModelDescription& model);

/// Throws LFM3AudioError `invalidModel` when there is no such array.
const platform::MLMultiArray& tensor(const Arrays& arrays, const std::string& name);
/// Throws LFM3AudioError `invalidModel` when the array, if there is one, has fewer values or other ones.
void requireRoom(const Arrays& arrays, const std::string& name, std::int64_t values,
                 platform::MLMultiArrayDataType type = platform::MLMultiArrayDataType::float16);

} // namespace LFM3AudioArrays

/// Inputs of a function, of which some are replaced between calls.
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
