#pragma once

#include "Platform/System/Path.h"

#include <optional>
#include <set>
#include <string>

/// Networks as converters write them: packages "<name>.mlpackage", whose program is a message of protocol
/// buffers, with the weight files that compiled folders have too.
namespace platform::network {

/// The model file of a package; `location` names the package or already that file. Nothing if it is neither.
/// Throws `MLModelError` for a package without a sound manifest.
std::optional<Path> packagedModel(const Path& location);

/// The files of a compiled folder but for the weights, which both forms have alike.
struct CompiledTexts {
    std::string program;               ///< "model.mil"
    std::string metadata;              ///< "metadata.json"
    std::set<std::string> weightFiles; ///< that the program names: "@model_path/weights/weight.bin"
};
/// Throws `MLModelError`. The file is untrusted, and what the texts say too.
CompiledTexts compile(const Path& modelFile);

/// Writes a compiled folder in one step. Throws `MLModelError` for the package and `FileError` for the
/// folder.
void compileToFolder(const Path& package, const Path& folder);

} // namespace platform::network
