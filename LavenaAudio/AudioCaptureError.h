#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace lavena {

/// A failure to record live sound. Users don't see `what()`, but a text of the application's own.
class AudioCaptureError : public platform::Error {
public:
    enum class Case {
        deviceChangeFailed, ///< switching to another microphone failed
        engine,             ///< recording couldn't start, or the sound server is gone
        microphoneDenied,
        noInputDevice,
        /// The sound of other programs can't be recorded. The case has this name because some systems record
        /// that sound together with a display's picture; Linux doesn't need a display.
        noDisplay,
    };
    /// `reason` is the message of the underlying failure. The last three cases have none.
    explicit AudioCaptureError(Case kind, const std::string& reason = "");

    Case kind;
    std::string reason;

    bool operator==(const AudioCaptureError& other) const {
        return kind == other.kind && reason == other.reason;
    }
};

} // namespace lavena
