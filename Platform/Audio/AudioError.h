#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace platform {

/// What fails between this system and the machine's sound: files, conversion, devices, the sound server.
/// `what()` names the cause, and the file or device it concerns.
class AudioError : public Error {
public:
    enum class Case {
        fileMissing,
        fileUnreadable,    ///< no permission, a folder, a broken disk
        fileUnsupported,   ///< no sound in it, or none that can be decoded
        formatUnsupported, ///< a format without rate or channels, or a conversion that cannot be made
        conversionFailed,
        noInputDevice,     ///< no microphone, or the chosen one is gone
        serverUnavailable, ///< no sound server answers
        serverLost,        ///< the sound server went away during a capture
        captureDenied,     ///< the user doesn't let this program record
        captureFailed,     ///< the sound server cannot record for another reason
    };

    AudioError(Case kind, const std::string& message) : Error(message), kind(kind) {}
    Case kind;
};

} // namespace platform
