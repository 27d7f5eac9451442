#pragma once

#include "Platform/Desktop/DesktopError.h"
#include "Platform/System/Path.h"

#include <string_view>

namespace platform {

/// Opens files and links in the programs that the user has chosen for them. Calls may block for some seconds,
/// so make them in a task. They throw DesktopError, FileError if a file doesn't exist, and CancellationError.
/// Thread-safe.
class Opener {
public:
    virtual ~Opener() = default;
    virtual void open(const Path& fileOrFolder) = 0;
    /// Accepts only https, http and mailto.
    virtual void openLink(std::string_view url) = 0;
    /// Shows the file selected in its folder, or only the folder if the file manager can't select files.
    virtual void show(const Path& fileOrFolder) = 0;
};

/// An Opener that uses the services of the user's desktop.
class SessionOpener : public Opener {
public:
    void open(const Path& fileOrFolder) override;
    void openLink(std::string_view url) override;
    void show(const Path& fileOrFolder) override;
};

} // namespace platform
