#pragma once

#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <vector>

/// Steps for those who write a live recogniser of their own.
namespace vantor::StreamingAsrUtils {

/// Throws as the converter does; then nothing is appended.
inline void appendAudio(const platform::AVAudioPCMBuffer& buffer, const AudioConverter& converter,
                        std::vector<float>& samples) {
    const std::vector<float> converted = converter.resampleBuffer(buffer);
    samples.insert(samples.end(), converted.begin(), converted.end());
}

inline void resetSharedState(std::vector<float>& audioBuffer, std::vector<int>& accumulatedTokenIds,
                             int& processedChunks) {
    audioBuffer.clear();
    accumulatedTokenIds.clear();
    processedChunks = 0;
}

/// Hands the rest of the sound, filled up with silence, to `processChunk`, and empties the buffer. False when
/// there is none. Call it when less than a chunk is left: what is behind the first one goes unheard.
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
