#pragma once

#include "Platform/Desktop/DesktopError.h"
#include "Platform/System/Path.h"

#include <string>
#include <vector>

namespace platform {

/// Whether this program opens when the user logs in.
class Autostart {
public:
    virtual ~Autostart() = default;
    /// Only an installed program stays where it is.
    virtual bool isInstalled() const = 0;
    virtual bool isOn() const = 0;
    /// Throws FileError, and DesktopError when a program that isn't installed is to be opened.
    virtual void set(bool on) = 0;
};

/// An entry in the user's autostart folder, which the desktop's own settings can switch off, too. Any thread.
class AutostartEntry : public Autostart {
public:
    /// `desktopEntry` is the name of the program's menu entry, without its ending. The arguments tell the
    /// program that nobody started it by hand.
    AutostartEntry(Path program, std::string desktopEntry, std::vector<std::string> arguments);

    /// The program lies in a "bin" folder with its menu entry in the "share" beside it.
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
