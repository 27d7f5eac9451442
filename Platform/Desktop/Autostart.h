#pragma once

#include "Platform/Desktop/DesktopError.h"
#include "Platform/System/Path.h"

#include <string>
#include <vector>

namespace platform {

/// Controls whether this program starts when the user logs in.
class Autostart {
public:
    virtual ~Autostart() = default;
    /// Required for autostart: only an installed program has a permanent path.
    virtual bool isInstalled() const = 0;
    virtual bool isOn() const = 0;
    /// Throws FileError, or DesktopError when switched on for a program that isn't installed.
    virtual void set(bool on) = 0;
};

/// An entry in the user's autostart folder, which the desktop's settings can also disable. Thread-safe.
class AutostartEntry : public Autostart {
public:
    /// `desktopEntry` is the name of the program's menu entry, without the extension. The arguments tell the
    /// program that it was started automatically.
    AutostartEntry(Path program, std::string desktopEntry, std::vector<std::string> arguments);

    /// Whether the program's menu entry exists in the "share" folder next to the program's "bin" folder.
    bool isInstalled() const override;
    bool isOn() const override;
    void set(bool on) override;

private:
    Path menuEntry() const;
    Path file() const;

    const Path program_;
    const std::string fileName_;
    const std::vector<std::string> arguments_;
};

} // namespace platform
