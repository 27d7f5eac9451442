#pragma once

#include "Platform/Desktop/DesktopError.h"
#include "Platform/System/Path.h"

#include <string_view>

namespace platform {

/// Hands files and links to the programs that the user has chosen for them. Calls may wait some seconds for
/// the session: make them in a task. Any thread. Everything throws DesktopError,
/// and FileError for what does not exist.
class Opener {
public:
    virtual ~Opener() = default;
    virtual void open(const Path& fileOrFolder) = 0;
    /// Only https, http and mailto.
    virtual void openLink(std::string_view url) = 0;
    /// Selected in its folder, or just that folder where the file manager can't select.
    virtual void show(const Path& fileOrFolder) = 0;
};

class SessionOpener : public Opener {
public:
    void open(const Path& fileOrFolder) override;
    void openLink(std::string_view url) override;
    void show(const Path& fileOrFolder) override;
};

} // namespace platform
