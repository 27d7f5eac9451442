#pragma once

#include "Platform/Models/MLModel.h"

#include <string>

namespace vantor {

/// Throws AsrModelsError `loadingFailed` unless the network has an input of that name and shape. `file` is
/// for the message.
///
/// This detects files of another recogniser or model size. Call it while loading models: if it throws,
/// ModelHub::loadWithRecovery tries other files.
void requireInput(const platform::MLModel& model, const std::string& file, const std::string& name,
                  const platform::MLMultiArray::Shape& shape);

} // namespace vantor
