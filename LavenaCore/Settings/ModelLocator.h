#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <optional>
#include <string_view>

/// Finds the Whisper models. `base` is the folder into which the hub client downloads repositories.
namespace lavena::ModelLocator {

constexpr std::string_view repo = "tensylinc/auralex-coreml";

platform::Path downloadBase(const platform::Path& databasePath); ///< "models" beside the database
/// Returns whether any tokenizer has been downloaded.
bool hasTokenizer(const platform::Path& base);
/// Returns the model folder of a variant if it is complete.
std::optional<platform::Path> localFolder(std::string_view variant, const platform::Path& base);
/// Returns how many bytes of a variant have been downloaded so far.
std::uint64_t downloadedBytes(std::string_view variant, const platform::Path& base);

} // namespace lavena::ModelLocator
