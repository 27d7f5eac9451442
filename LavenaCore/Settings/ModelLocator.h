#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <optional>
#include <string_view>

/// Where the Whisper models lie. `base` is the folder into which the hub client copies repositories.
namespace lavena::ModelLocator {

constexpr std::string_view repo = "tensylinc/auralex-coreml";

platform::Path downloadBase(const platform::Path& databasePath); ///< "models" beside the database
/// Whether any tokenizer has been fetched.
bool hasTokenizer(const platform::Path& base);
/// The folder of a model variant if all its parts are there.
std::optional<platform::Path> localFolder(std::string_view variant, const platform::Path& base);
/// How much of a model variant has been fetched so far.
std::uint64_t downloadedBytes(std::string_view variant, const platform::Path& base);

} // namespace lavena::ModelLocator
