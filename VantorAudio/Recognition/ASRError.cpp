#include "VantorAudio/Recognition/ASRError.h"

namespace vantor {

ASRError ASRError::processingFailed(const std::string& message) {
    return {Case::processingFailed, "ASR processing failed: " + message};
}

ASRError ASRError::unsupportedPlatform(const std::string& message) {
    return {Case::unsupportedPlatform, message};
}

ASRError ASRError::streamingConversionFailed(const std::exception& cause) {
    return {Case::streamingConversionFailed,
            std::string("Streaming audio conversion failed: ") + cause.what()};
}

ASRError ASRError::fileAccessFailed(const platform::Path& file, const std::exception& cause) {
    return {Case::fileAccessFailed, "Failed to access audio file at " + file.string() + ": " + cause.what()};
}

ASRError ASRError::encoderInstantiationFailed(const std::string& message) {
    return {Case::encoderInstantiationFailed, "Encoder ANE program failed to instantiate: " + message};
}

ASRError ASRError::notInitialized() {
    return {Case::notInitialized, "AsrManager not initialized. Call initialize() first."};
}

ASRError ASRError::invalidAudioData() {
    return {Case::invalidAudioData, "Invalid audio data provided. Must be at least 300ms of 16kHz audio."};
}

ASRError ASRError::modelLoadFailed() {
    return {Case::modelLoadFailed, "Failed to load Parakeet CoreML models."};
}

ASRError ASRError::modelCompilationFailed() {
    return {Case::modelCompilationFailed, "CoreML model compilation failed after recovery attempts."};
}

} // namespace vantor
