#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <array>
#include <cstdint>
#include <set>
#include <string_view>

/// The frames in which the recognisers count time, and limits that they share.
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

/// Encoder frames in which one window repeats the one before, and by which a repeated token may be off.
constexpr int standardOverlapFrames = 25;
constexpr int duplicateFrameTolerance = 25;

constexpr double highWERThreshold = 0.15; ///< from here on a transcript counts as poor
constexpr float minConfidence = 0.1f;     ///< of a whole transcript
constexpr float maxConfidence = 1;

constexpr std::string_view sentencePieceWordBoundary = "▁"; ///< U+2581
constexpr std::string_view sentencePieceUnknownToken = "<unk>";

/// Where no vocabulary tells which tokens end a sentence.
constexpr std::array<int, 3> punctuationTokens{7883, 7956, 8020};
constexpr std::array<std::string_view, 6> sentenceFinalPunctuation{".", "?", "!", "。", "？", "！"};

/// A frame begun counts whole.
constexpr std::int64_t calculateEncoderFrames(std::int64_t samples) {
    return (samples + samplesPerEncoderFrame - 1) / samplesPerEncoderFrame;
}
constexpr std::int64_t minimumRequiredSamples(int forSampleRate) {
    return std::int64_t(forSampleRate * minimumAudioDurationSeconds);
}
/// The tokens that end a sentence, with or without the mark of a word's start.
std::set<int> punctuationTokenIds(const TokenPieces& vocabulary);

} // namespace vantor::ASRConstants
