#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace auralex {

/// An error of the speech recogniser. `kind` tells which stage failed, and `what()` why.
class WhisperError : public platform::Error {
public:
    enum class Case {
        tokenizerUnavailable,
        modelsUnavailable, ///< not loaded, incomplete or not found
        audioProcessingFailed,
        decodingLogitsFailed,
        segmentingFailed,
        loadAudioFailed,
        prepareDecoderInputsFailed,
        transcriptionFailed, ///< a stage returned nothing or was called incorrectly
        decodingFailed,
        microphoneUnavailable, ///< never thrown by this library, but callers may throw it
        initializationError,   ///< never thrown by this library, but callers may throw it
    };
    WhisperError(Case kind, const std::string& message) : Error(message), kind(kind) {}

    /// Returns the message for display. Each call also logs it as an error.
    std::string errorDescription() const;
    bool operator==(const WhisperError& other) const;

    Case kind;
};

} // namespace auralex
