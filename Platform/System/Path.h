#pragma once

#include <filesystem>

namespace platform {

using Path = std::filesystem::path;

} // namespace platform
