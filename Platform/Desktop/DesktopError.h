#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace platform {

/// A service of the desktop session failed or refused. `what()` names the service and the reason.
class DesktopError : public Error {
public:
    enum class Case {
        unavailable,  ///< no session bus, no such service, or one that doesn't answer
        refused,      ///< by the service, or by the user when asked
        locked,       ///< the keyring, which the user hasn't unlocked
        noProgram,    ///< no program can open this
        notInstalled, ///< only an installed program can do this
    };
    DesktopError(Case kind, const std::string& message) : Error(message), kind(kind) {}
    Case kind;
};

} // namespace platform
