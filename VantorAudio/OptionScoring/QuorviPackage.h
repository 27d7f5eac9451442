#pragma once

#include "Platform/System/Files.h"

#include <optional>

namespace vantor {

/// A model package without symbolic links, for programs that can't follow them. QuorviManager::loadLocal
/// doesn't need it.
///
///     QuorviPackage package = QuorviPackage::prepare("quorvi.mlpackage");
struct QuorviPackage {
    platform::Path url; ///< despite its name, the path of the package or of its copy
    std::optional<platform::TemporaryFolder> temporaryDirectory; ///< contains the copy

    /// Copies a package that has links, replacing them by their targets. Throws QuorviError `invalidModel`
    /// for circular links, and platform::FileError.
    static QuorviPackage prepare(const platform::Path& package);
    /// Removes the copy now. Otherwise, it is removed when this object is destroyed.
    void cleanup() { temporaryDirectory.reset(); }
};

} // namespace vantor
