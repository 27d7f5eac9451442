#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <array>
#include <cstdint>
#include <set>
#include <string_view>

/// Constants that the recognisers share: frame sizes, limits and special tokens.
///
/// The networks get sound as mel frames. There is one every 10 ms, and it tells how loud each band of pitches
/// is. The encoder turns eight of them into one encoder frame, which lasts 80 ms.
namespace vantor::ASRConstants {

constexpr int sampleRate = 16000;
constexpr double maxDurationSeconds = 15; ///< longest sound that AsrManager decodes at once
constexpr int maxModelSamples = 240'000;  ///< `maxDurationSeconds` in samples
constexpr double minimumAudioDurationSeconds = 0.3;

constexpr int melHopSize = 160;       ///< samples from one mel frame to the next
constexpr int encoderSubsampling = 8; ///< mel frames per encoder frame
constexpr int samplesPerEncoderFrame = 1280;
constexpr double secondsPerEncoderFrame = 0.08;

constexpr int encoderHiddenSize = 1024; ///< numbers per encoder frame
constexpr int decoderHiddenSize = 640;  ///< numbers in an output of the prediction network

constexpr int standardOverlapFrames = 25; ///< encoder frames that two windows share: 2 s
/// Encoder frames by which the same token may be shifted between two windows.
constexpr int duplicateFrameTolerance = 25;

constexpr double highWERThreshold = 0.15; ///< word error rate from which a transcript counts as poor
/// The confidence of a whole transcript is limited to this range.
constexpr float minConfidence = 0.1f, maxConfidence = 1;

constexpr std::string_view sentencePieceWordBoundary = "▁"; ///< U+2581
constexpr std::string_view sentencePieceUnknownToken = "<unk>";

/// The ids of the tokens that end a sentence in the vocabulary of Repo::parakeetV3. These are the defaults
/// until a model's own vocabulary is loaded.
constexpr std::array<int, 3> punctuationTokens{7883, 7956, 8020};
constexpr std::array<std::string_view, 6> sentenceFinalPunctuation{".", "?", "!", "。", "？", "！"};

/// Returns the number of encoder frames in that much sound. A partial frame counts as a whole one.
constexpr std::int64_t calculateEncoderFrames(std::int64_t samples) {
    return (samples + samplesPerEncoderFrame - 1) / samplesPerEncoderFrame;
}
constexpr std::int64_t minimumRequiredSamples(int forSampleRate) {
    return std::int64_t(forSampleRate * minimumAudioDurationSeconds);
}
/// Returns the ids of all tokens that end a sentence: those of `sentenceFinalPunctuation`, with or without a
/// leading "▁" or space.
std::set<int> punctuationTokenIds(const TokenPieces& vocabulary);

} // namespace vantor::ASRConstants
