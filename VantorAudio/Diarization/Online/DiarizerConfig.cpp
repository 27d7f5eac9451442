#include "VantorAudio/Diarization/Online/DiarizerConfig.h"

namespace vantor {
namespace {

std::string description(DiarizerError::Case kind, const std::string& message) {
    using enum DiarizerError::Case;
    switch (kind) {
    case processingFailed:
        break;
    case notInitialized:
        return "Diarization system not initialized. Call initialize() first.";
    case modelDownloadFailed:
        return "Failed to download required models.";
    case modelCompilationFailed:
        return "Failed to compile CoreML models.";
    case embeddingExtractionFailed:
        return "Failed to extract speaker embedding from audio.";
    case invalidAudioData:
        return "Invalid audio data provided.";
    case memoryAllocationFailed:
        return "Failed to allocate ANE-aligned memory.";
    case invalidArrayBounds:
        return "Array bounds exceeded for zero-copy view.";
    }
    return "Processing failed: " + message;
}

} // namespace

DiarizerError::DiarizerError(Case which, const std::string& message)
    : Error(description(which, message)), kind(which) {}

} // namespace vantor
