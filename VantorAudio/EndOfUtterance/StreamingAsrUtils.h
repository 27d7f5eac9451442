#pragma once

#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <vector>

/// Helper functions for writing another live recogniser.
namespace vantor::StreamingAsrUtils {

/// Appends the converted sound. Throws like the converter, and appends nothing then.
inline void appendAudio(const platform::AVAudioPCMBuffer& buffer, const AudioConverter& converter,
                        std::vector<float>& samples) {
    const std::vector<float> converted = converter.resampleBuffer(buffer);
    samples.insert(samples.end(), converted.begin(), converted.end());
}

/// Empties the caller's lists and sets the counter to 0, for a new stream. Changes nothing else.
inline void resetSharedState(std::vector<float>& audioBuffer, std::vector<int>& accumulatedTokenIds,
                             int& processedChunks) {
    audioBuffer.clear();
    accumulatedTokenIds.clear();
    processedChunks = 0;
}

/// Passes the rest of the sound, padded with silence, to `processChunk`, and empties the buffer. Returns
/// false if there was no sound.
///
/// Call this when at most one chunk is left, because anything after the first chunk is lost.
inline bool processRemainingAudio(std::vector<float>& audioBuffer, std::size_t chunkSamples,
                                  const std::function<void(std::span<const float>)>& processChunk) {
    if (audioBuffer.empty()) return false;
    if (audioBuffer.size() < chunkSamples) audioBuffer.resize(chunkSamples);
    processChunk(std::span(audioBuffer).first(chunkSamples));
    audioBuffer.clear();
    return true;
}

inline std::string decodeTokens(std::span<const int> ids, const Tokenizer& tokenizer) {
    return tokenizer.decode(ids);
}

} // namespace vantor::StreamingAsrUtils
