#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace auralex {

/// A failure of the engine: `kind` is the stage, `what()` the reason.
class WhisperError : public platform::Error {
public:
    enum class Case {
        tokenizerUnavailable,
        modelsUnavailable, ///< not loaded, files missing, or nothing matches a request
        audioProcessingFailed,
        decodingLogitsFailed,
        segmentingFailed,
        loadAudioFailed,
        prepareDecoderInputsFailed,
        transcriptionFailed, ///< a stage returned nothing or was called incorrectly
        decodingFailed,
        microphoneUnavailable, ///< for callers; the engine itself never throws it
        initializationError,   ///< likewise
    };
    WhisperError(Case kind, const std::string& message) : Error(message), kind(kind) {}

    /// Returns the message for display. Each call also logs it as an error.
    std::string errorDescription() const;
    bool operator==(const WhisperError& other) const;

    Case kind;
};

} // namespace auralex
