#pragma once

#include "Platform/Models/ModelBody.h"

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace platform::network {

/// Loads a model from a compiled folder "<name>.mlmodelc" or a package "<name>.mlpackage". If another model
/// was loaded from the same files, shares its contents.
std::shared_ptr<const MLModel::Body> load(const std::filesystem::path& location,
                                          const MLModelConfiguration& configuration);

void compile(const std::filesystem::path& package, const std::filesystem::path& folder);

std::vector<std::string> functionNames(const std::filesystem::path& location);

} // namespace platform::network
