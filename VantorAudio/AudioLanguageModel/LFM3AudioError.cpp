#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"

#include <fmt/format.h>

namespace vantor {

LFM3AudioError LFM3AudioError::unsupportedPlatform(const std::string& message) {
    return {Case::unsupportedPlatform, message};
}
LFM3AudioError LFM3AudioError::modelNotFound(const std::string& missing) {
    return {Case::modelNotFound, "LFM3-Audio model not found: " + missing};
}
LFM3AudioError LFM3AudioError::invalidModel(const std::string& detail) {
    return {Case::invalidModel, "Invalid LFM3-Audio model: " + detail};
}
LFM3AudioError LFM3AudioError::contextFull(std::int64_t needed, std::int64_t available) {
    return {
        Case::contextFull,
        fmt::format("LFM3-Audio context full: {} positions needed, {} available", needed, available),
    };
}
LFM3AudioError LFM3AudioError::processingFailed(const std::string& detail) {
    return {Case::processingFailed, "LFM3-Audio processing failed: " + detail};
}
LFM3AudioError LFM3AudioError::speechNotLoaded() {
    return {Case::speechNotLoaded, "LFM3-Audio speech models are not loaded (load with includeSpeech: true)"};
}
LFM3AudioError LFM3AudioError::liveSessionActive() {
    return {Case::liveSessionActive, "A LFM3-Audio live transcription session is active; finish it first"};
}
LFM3AudioError LFM3AudioError::noLiveSession() {
    return {Case::noLiveSession,
            "No LFM3-Audio live transcription session; call startLiveTranscription() first"};
}

} // namespace vantor
