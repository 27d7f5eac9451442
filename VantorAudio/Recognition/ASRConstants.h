#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <array>
#include <cstdint>
#include <set>
#include <string_view>

/// Constants that the recognisers share: frame sizes, limits and special tokens.
namespace vantor::ASRConstants {

constexpr int sampleRate = 16000;
constexpr double maxDurationSeconds = 15; ///< of one pass through a model
constexpr int maxModelSamples = 240'000;
constexpr double minimumAudioDurationSeconds = 0.3;

constexpr int melHopSize = 160;       ///< samples
constexpr int encoderSubsampling = 8; ///< mel frames in one encoder frame
constexpr int samplesPerEncoderFrame = 1280;
constexpr double secondsPerEncoderFrame = 0.08;

constexpr int encoderHiddenSize = 1024;
constexpr int decoderHiddenSize = 640;

/// In encoder frames: the overlap of two windows, and by how much the time of a repeated token may differ.
constexpr int standardOverlapFrames = 25;
constexpr int duplicateFrameTolerance = 25;

constexpr double highWERThreshold = 0.15; ///< word error rate from which a transcript counts as poor
constexpr float minConfidence = 0.1f;     ///< of a whole transcript
constexpr float maxConfidence = 1;

constexpr std::string_view sentencePieceWordBoundary = "▁"; ///< U+2581
constexpr std::string_view sentencePieceUnknownToken = "<unk>";

/// Tokens that end a sentence, if there is no vocabulary to find them in.
constexpr std::array<int, 3> punctuationTokens{7883, 7956, 8020};
constexpr std::array<std::string_view, 6> sentenceFinalPunctuation{".", "?", "!", "。", "？", "！"};

/// Counts a partial frame as a whole one.
constexpr std::int64_t calculateEncoderFrames(std::int64_t samples) {
    return (samples + samplesPerEncoderFrame - 1) / samplesPerEncoderFrame;
}
constexpr std::int64_t minimumRequiredSamples(int forSampleRate) {
    return std::int64_t(forSampleRate * minimumAudioDurationSeconds);
}
/// Returns the tokens that end a sentence, with or without the mark of a word's start.
std::set<int> punctuationTokenIds(const TokenPieces& vocabulary);

} // namespace vantor::ASRConstants
