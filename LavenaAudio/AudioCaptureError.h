#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace lavena {

/// What a live source of sound finds wrong by itself. The application words it for people.
class AudioCaptureError : public platform::Error {
public:
    enum class Case {
        deviceChangeFailed, ///< recording could not go on with another microphone
        engine,             ///< recording could not begin
        microphoneDenied,
        noInputDevice,
        noDisplay, ///< the other programs' sound cannot be had
    };
    /// `reason` is the underlying failure; the last three have none.
    explicit AudioCaptureError(Case kind, const std::string& reason = "");

    Case kind;
    std::string reason;

    bool operator==(const AudioCaptureError& other) const {
        return kind == other.kind && reason == other.reason;
    }
};

} // namespace lavena
