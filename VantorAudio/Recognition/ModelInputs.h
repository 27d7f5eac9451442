#pragma once

#include "Platform/Models/MLModel.h"

#include <string>

namespace vantor {

/// Throws AsrModelsError `loadingFailed`, with the file's name, unless the network has an input of that name
/// and shape. It may belong to another recogniser or to one of other sizes. Call this while loading the
/// files, so that others can be tried.
void requireInput(const platform::MLModel& model, const std::string& file, const std::string& name,
                  const platform::MLMultiArray::Shape& shape);

} // namespace vantor
