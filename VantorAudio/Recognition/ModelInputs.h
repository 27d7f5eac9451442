#pragma once

#include "Platform/Models/MLModel.h"

#include <string>

namespace vantor {

/// Refuses a network that doesn't take an array of that name and shape: another recogniser's, or one for
/// other sizes. Throws AsrModelsError `loadingFailed`, which names the file. Call it where the files are
/// loaded: there may be others that fit.
void requireInput(const platform::MLModel& model, const std::string& file, const std::string& name,
                  const platform::MLMultiArray::Shape& shape);

} // namespace vantor
