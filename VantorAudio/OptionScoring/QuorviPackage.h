#pragma once

#include "Platform/System/Files.h"

#include <optional>

namespace vantor {

/// A model package without links, for programs that can't follow them. QuorviManager::loadLocal needs none.
///
///     QuorviPackage package = QuorviPackage::prepare("quorvi.mlpackage");
struct QuorviPackage {
    platform::Path url;                                          ///< the package itself, or a copy
    std::optional<platform::TemporaryFolder> temporaryDirectory; ///< holds the copy

    /// Copies a package that has links, with what these lead to in their place. Throws QuorviError
    /// `invalidModel` for links that go in circles, and platform::FileError.
    static QuorviPackage prepare(const platform::Path& package);
    /// Removes the copy, which otherwise goes with this object.
    void cleanup() { temporaryDirectory.reset(); }
};

} // namespace vantor
