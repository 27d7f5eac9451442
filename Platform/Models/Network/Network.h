#pragma once

#include "Platform/Models/ModelBody.h"

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace platform::network {

/// Loads a compiled folder, or takes it over from a living model that was made of the same files.
std::shared_ptr<const MLModel::Body> load(const std::filesystem::path& folder,
                                          const MLModelConfiguration& configuration);

std::vector<std::string> functionNames(const std::filesystem::path& folder);

} // namespace platform::network
