#pragma once

#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/ASRResult.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Tokens from a transducer, with one list per property.
struct DecodedTokens {
    std::vector<int> ids;
    std::vector<int> timestamps; ///< frames
    std::vector<float> confidences;
    std::vector<int> durations; ///< frames; empty if unknown
    bool operator==(const DecodedTokens&) const = default;
};

/// Removes tokens whose piece is "<unk>". Lists that differ in length from the ids stay as they are.
DecodedTokens droppingUnknownTokens(DecodedTokens tokens, const TokenPieces& vocabulary);

/// Converts frames to seconds and sorts the tokens by time. Empty unless there is a frame and a confidence
/// for each id. Subtracts the network's delay: one frame, or the number in the environment variable
/// TDT_EMISSION_DELAY_FRAMES.
std::vector<TokenTiming> createTokenTimings(const DecodedTokens& tokens, const TokenPieces& vocabulary);

/// Returns the mean confidence, at least 0.1, or 0.1 if the tokens have no text.
float calculateConfidence(const DecodedTokens& tokens, bool isEmpty);

/// The text, without "<unk>".
std::string convertTokensToText(std::span<const int> ids, const TokenPieces& vocabulary);

/// The tokens of two windows that may have heard the same sound.
struct TokenOverlap {
    std::span<const int> previous, current;
    int maxOverlap; ///< longest repetition to look for directly at the seam
    int boundarySearchFrames;
    std::optional<std::span<const int>> previousTimestamps = {}, currentTimestamps = {};
    int frameTolerance = ASRConstants::duplicateFrameTolerance; ///< maximum difference for a repeated token
};
/// Returns how many tokens to drop from the front of `current`: those that repeat the end of `previous`, and
/// any before them. A repetition has at least two tokens, or one that ends a sentence.
int countDuplicateTokens(const TokenOverlap& overlap, const std::set<int>& punctuationTokens);

} // namespace vantor
