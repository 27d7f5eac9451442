#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace auralex {

/// Every failure of the engine: which stage it lies in, and what went wrong as `what()`.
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
        transcriptionFailed, ///< a stage gave nothing or was called wrongly
        decodingFailed,
        microphoneUnavailable, ///< for callers; the engine itself never throws it
        initializationError,   ///< likewise
    };
    WhisperError(Case kind, const std::string& message) : Error(message), kind(kind) {}

    /// The message, for people. Each call also logs it as an error.
    std::string errorDescription() const;
    bool operator==(const WhisperError& other) const;

    Case kind;
};

} // namespace auralex
