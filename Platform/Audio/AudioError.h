#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace platform {

/// Thrown for problems with audio files, conversions, devices or the sound server. `what()` names the cause,
/// and usually the file or device concerned.
class AudioError : public Error {
public:
    enum class Case {
        fileMissing,
        fileUnreadable,    ///< no permission, a folder, a broken disk
        fileUnsupported,   ///< no audio in it, or none that can be decoded
        formatUnsupported, ///< a format without rate or channels, or an impossible conversion
        conversionFailed,
        noInputDevice,     ///< no microphone, or the chosen one is gone
        serverUnavailable, ///< no sound server answers
        serverLost,        ///< the sound server went away during a capture
        captureDenied,     ///< this program isn't allowed to record
        captureFailed,     ///< the sound server cannot record for another reason
    };

    AudioError(Case kind, const std::string& message) : Error(message), kind(kind) {}
    Case kind;
};

} // namespace platform
