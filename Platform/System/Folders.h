#pragma once

#include "Platform/System/Path.h"

/// The user's folders by the XDG rules, read from the environment at every call. None is created here.
namespace platform::folders {

Path home();
Path applicationSupport(); ///< $XDG_DATA_HOME, else ~/.local/share
Path configuration();      ///< $XDG_CONFIG_HOME, else ~/.config
Path caches();             ///< $XDG_CACHE_HOME, else ~/.cache
Path documents();          ///< XDG_DOCUMENTS_DIR of user-dirs.dirs, else ~/Documents
Path temporary();          ///< $TMPDIR, else /tmp
Path runtime(); ///< nobody else gets there: the one that goes with the user's session, else caches()
/// The running program's own file, or that of the process with this number; empty when the system does not
/// tell.
Path executable(const std::string& process = "self");

} // namespace platform::folders
