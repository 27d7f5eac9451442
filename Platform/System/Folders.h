#pragma once

#include "Platform/System/Path.h"

/// The user's folders by the XDG rules. Every call reads the environment again. None of them creates a
/// folder.
namespace platform::folders {

Path home();
Path applicationSupport(); ///< $XDG_DATA_HOME, or ~/.local/share
Path configuration();      ///< $XDG_CONFIG_HOME, or ~/.config
Path caches();             ///< $XDG_CACHE_HOME, or ~/.cache
Path documents();          ///< XDG_DOCUMENTS_DIR in user-dirs.dirs, or ~/Documents
Path temporary();          ///< $TMPDIR, or /tmp
Path runtime();            ///< private to the user: the runtime folder of their session, or caches()
/// The executable of this program, or of the process with this ID; empty if it can't be determined.
Path executable(const std::string& process = "self");

} // namespace platform::folders
