#pragma once

#include "Platform/System/Path.h"

#include <optional>
#include <set>
#include <string>

/// Reads packages "<name>.mlpackage", as converters write them. They describe the network by a Protocol
/// Buffers message, while compiled folders "<name>.mlmodelc" have a text. The weight files are the same in
/// both.
namespace platform::network {

/// Returns the model file in the package `location`. If `location` is a file, takes it for the model file and
/// returns it. Returns nothing if it is neither. Throws `MLModelError` if the package has no valid manifest.
std::optional<Path> packagedModel(const Path& location);

/// The texts in a compiled folder, and the names of its weight files.
struct CompiledTexts {
    std::string program;                   ///< contents of "model.mil"
    std::string metadata;                  ///< contents of "metadata.json"
    std::set<std::string> weightFileNames; ///< as in the program: "@model_path/weights/weight.bin"
};
/// Converts the model file of a package. Throws `MLModelError`. The file and the texts are untrusted.
CompiledTexts compile(const Path& modelFile);

/// Converts a package to a compiled folder, which is written in one step. Throws `MLModelError` if the
/// package is invalid and `FileError` if the folder can't be written.
void compileToFolder(const Path& package, const Path& folder);

} // namespace platform::network
