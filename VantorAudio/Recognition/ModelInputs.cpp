#include "VantorAudio/Recognition/ModelInputs.h"

#include "Platform/Models/ArrayConstraint.h"
#include "VantorAudio/Recognition/AsrModelsError.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace vantor {

void requireInput(const platform::MLModel& model, const std::string& file, const std::string& name,
                  const platform::MLMultiArray::Shape& shape) {
    const auto* const input =
        platform::arrayConstraint(model.modelDescription().inputDescriptionsByName, name);
    if (!input || !platform::allows(*input, shape))
        throw AsrModelsError::loadingFailed(fmt::format("{} has no input {} of shape {}", file, name, shape));
}

} // namespace vantor
