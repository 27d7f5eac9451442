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

/// Tokens as a transducer gives them, in one list a property.
struct DecodedTokens {
    std::vector<int> ids;
    std::vector<int> timestamps; ///< frames
    std::vector<float> confidences;
    std::vector<int> durations; ///< frames; empty when nobody knows
    bool operator==(const DecodedTokens&) const = default;
};

/// Without the tokens whose piece is "<unk>". A list of another length than the ids stays as it is.
DecodedTokens droppingUnknownTokens(DecodedTokens tokens, const TokenPieces& vocabulary);

/// Frames as seconds, in their order. Empty unless there is a frame and a confidence for each id. Tokens come
/// out of the network somewhat late: one frame, or what the environment's TDT_EMISSION_DELAY_FRAMES says.
std::vector<TokenTiming> createTokenTimings(const DecodedTokens& tokens, const TokenPieces& vocabulary);

/// The mean, at least 0.1; 0.1 when the tokens have no text.
float calculateConfidence(const DecodedTokens& tokens, bool isEmpty);

/// The text, without "<unk>".
std::string convertTokensToText(std::span<const int> ids, const TokenPieces& vocabulary);

/// Two windows that may have heard the same.
struct TokenOverlap {
    std::span<const int> previous, current;
    int maxOverlap; ///< longest repetition looked for first
    int boundarySearchFrames;
    std::optional<std::span<const int>> previousTimestamps = {}, currentTimestamps = {};
    int frameTolerance = ASRConstants::duplicateFrameTolerance; ///< by which a token's two frames may differ
};
/// How many tokens at the front of `current` repeat the end of `previous`, with what stands before them: at
/// least two equal ones, or one that ends a sentence.
int countDuplicateTokens(const TokenOverlap& overlap, const std::set<int>& punctuationTokens);

} // namespace vantor
