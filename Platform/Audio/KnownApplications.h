#pragma once

#include <string>
#include <vector>

namespace platform {

/// A call application or browser, with the names that its programs and packages have on Linux.
struct KnownApplication {
    std::string identifier; ///< by which the system knows it on every desktop
    std::string name;
    std::vector<std::string>
        programs; ///< executables, desktop entries, Flatpak and Snap packages, in lower case
};

/// The one that a program or package belongs to, whatever the letter case; nullptr when it's none of them.
const KnownApplication* knownApplication(const std::string& program);

} // namespace platform
