#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace vantor {

/// Thrown by every stage of the offline diarizer. `what()` is the case's text followed by the message.
class OfflineDiarizationError : public platform::Error {
public:
    enum class Case {
        modelNotLoaded,
        invalidConfiguration,
        invalidBatchSize,
        processingFailed,
        exportFailed,
        invalidSpan,
        noSpeechDetected, ///< has no message
    };

    explicit OfflineDiarizationError(Case kind, const std::string& message = "");

    Case kind;
};

} // namespace vantor
