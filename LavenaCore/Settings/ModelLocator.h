#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <optional>
#include <string_view>

/// Finds downloaded Whisper models. `base` is the folder into which the hub client downloads repositories.
namespace lavena::ModelLocator {

/// The models' repository on the hub, the server that offers models.
constexpr std::string_view repo = "tensylinc/auralex-coreml";

platform::Path downloadBase(const platform::Path& databasePath); ///< "models" beside the database
/// Returns whether any tokenizer has been downloaded. A tokenizer translates between text and the numbers
/// that a model works with.
bool hasTokenizer(const platform::Path& base);
/// Returns the folder of a model variant, such as "small". Returns nothing if it hasn't been downloaded
/// completely.
std::optional<platform::Path> localFolder(std::string_view variant, const platform::Path& base);
/// Returns how many bytes of a variant have been downloaded so far.
std::uint64_t downloadedBytes(std::string_view variant, const platform::Path& base);

} // namespace lavena::ModelLocator
