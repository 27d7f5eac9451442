#pragma once

#include "Platform/System/Path.h"

#include <optional>
#include <set>
#include <string>

/// Reads packages "<name>.mlpackage", as converters write them. Their program is a Protocol Buffers message.
/// Their weight files are the same as in compiled folders.
namespace platform::network {

/// Returns the model file in the package `location`. If `location` is a file, returns it unchanged. Returns
/// nothing if it is neither. Throws `MLModelError` if the package has no valid manifest.
std::optional<Path> packagedModel(const Path& location);

/// The files of a compiled folder, except the weight files.
struct CompiledTexts {
    std::string program;               ///< contents of "model.mil"
    std::string metadata;              ///< contents of "metadata.json"
    std::set<std::string> weightFiles; ///< their names in the program: "@model_path/weights/weight.bin"
};
/// Converts the model file of a package. Throws `MLModelError`. The file is untrusted, and so are the
/// resulting texts.
CompiledTexts compile(const Path& modelFile);

/// Converts a package to a compiled folder, which is written in one step. Throws `MLModelError` if the
/// package is invalid and `FileError` if the folder can't be written.
void compileToFolder(const Path& package, const Path& folder);

} // namespace platform::network
