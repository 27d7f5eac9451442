#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace platform {

/// The session does not do what it was asked for. `what()` names the service and its reason.
class DesktopError : public Error {
public:
    enum class Case {
        unavailable,  ///< no session bus, no such service, or one that doesn't answer
        refused,      ///< by the user, when he was asked, or by the service
        locked,       ///< the keyring, and the user has left it so
        noProgram,    ///< no program opens such a thing
        notInstalled, ///< only an installed program can do this
    };
    DesktopError(Case kind, const std::string& message) : Error(message), kind(kind) {}
    Case kind;
};

} // namespace platform
