#pragma once

#include "Platform/System/Path.h"

#include <optional>
#include <set>
#include <string>

/// Packages "<name>.mlpackage", as converters write them. Their program is a Protocol Buffers message; their
/// weight files are the same as in compiled folders.
namespace platform::network {

/// Returns the model file of a package; `location` is the package or already that file. Empty if it is
/// neither. Throws `MLModelError` if the package has no valid manifest.
std::optional<Path> packagedModel(const Path& location);

/// The files of a compiled folder, except the weights, which are the same in both forms.
struct CompiledTexts {
    std::string program;               ///< "model.mil"
    std::string metadata;              ///< "metadata.json"
    std::set<std::string> weightFiles; ///< as the program names them: "@model_path/weights/weight.bin"
};
/// Converts the model file of a package. Throws `MLModelError`. The file is untrusted, and so are the
/// resulting texts.
CompiledTexts compile(const Path& modelFile);

/// Converts a package to a compiled folder, which is written in one step. Throws `MLModelError` if the
/// package is invalid and `FileError` if the folder can't be written.
void compileToFolder(const Path& package, const Path& folder);

} // namespace platform::network
