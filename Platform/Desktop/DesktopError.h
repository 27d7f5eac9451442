#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace platform {

/// Thrown if a service of the user's desktop, such as the keyring, fails or refuses a request. `what()` gives
/// the reason.
class DesktopError : public Error {
public:
    enum class Case {
        unavailable,  ///< the service doesn't exist or doesn't answer
        refused,      ///< the service refused, or the user did when asked
        locked,       ///< the user hasn't unlocked the keyring
        noProgram,    ///< no program can open the file or the link
        notInstalled, ///< the calling program isn't installed
    };
    DesktopError(Case kind, const std::string& message) : Error(message), kind(kind) {}
    Case kind;
};

} // namespace platform
