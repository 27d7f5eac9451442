#pragma once

#include "Platform/Desktop/DesktopError.h"
#include "Platform/System/Path.h"

#include <string>
#include <vector>

namespace platform {

/// Controls whether this program starts automatically when the user logs in.
class Autostart {
public:
    virtual ~Autostart() = default;
    /// Returns whether the program is installed. Autostart requires this, as the path must be permanent.
    virtual bool isProgramInstalled() const = 0;
    virtual bool isOn() const = 0;
    /// Throws FileError, or DesktopError when switched on for a program that isn't installed.
    virtual void set(bool on) = 0;
};

/// Implements autostart by a file in the user's autostart folder. The user can also switch it off in the
/// desktop's settings. Thread-safe.
class AutostartEntry : public Autostart {
public:
    /// `desktopEntry` is the name of the program's menu entry, without the extension. The arguments tell the
    /// program that it was started automatically.
    AutostartEntry(Path program, std::string desktopEntry, std::vector<std::string> arguments);

    /// Returns whether the menu entry exists in the folder "share", next to the program's folder "bin".
    bool isProgramInstalled() const override;
    bool isOn() const override;
    void set(bool on) override;

private:
    Path menuEntry() const;
    Path autostartFile() const; ///< exists only if autostart is on, or has been on

    const Path program_;
    const std::string fileName_; ///< of the menu entry and of the autostart file
    const std::vector<std::string> arguments_;
};

} // namespace platform
