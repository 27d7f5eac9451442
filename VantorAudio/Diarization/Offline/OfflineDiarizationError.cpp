#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"

namespace vantor {
namespace {

std::string description(OfflineDiarizationError::Case kind, const std::string& message) {
    using enum OfflineDiarizationError::Case;
    switch (kind) {
    case modelNotLoaded:
        return "Model not loaded: " + message;
    case invalidConfiguration:
        return "Invalid configuration: " + message;
    case invalidBatchSize:
        return "Invalid batch size: " + message;
    case processingFailed:
        return "Processing failed: " + message;
    case exportFailed:
        return "Failed to export data: " + message;
    case invalidSpan:
        return "Invalid span: " + message;
    case noSpeechDetected:
        break;
    }
    return "No speech detected in audio";
}

} // namespace

OfflineDiarizationError::OfflineDiarizationError(Case which, const std::string& message)
    : Error(description(which, message)), kind(which) {}

} // namespace vantor
