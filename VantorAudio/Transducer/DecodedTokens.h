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
    std::vector<int> timestamps; ///< the frame in which each token begins; a frame lasts 80 ms
    std::vector<float> confidences;
    std::vector<int> durations; ///< in frames; empty if unknown
    bool operator==(const DecodedTokens&) const = default;
};

/// Removes the tokens for text that the vocabulary can't express, "<unk>". A list that has another length
/// than the ids stays as it is.
DecodedTokens droppingUnknownTokens(DecodedTokens tokens, const TokenPieces& vocabulary);

/// Returns when each token was said, in seconds, sorted by time. The network reports a token a little late,
/// so one frame is subtracted. The environment variable TDT_EMISSION_DELAY_FRAMES can set another number.
///
/// Returns nothing unless there is a frame and a confidence for each id.
std::vector<TokenTiming> createTokenTimings(const DecodedTokens& tokens, const TokenPieces& vocabulary);

/// Returns the tokens' mean confidence, at least 0.1. Returns 0.1 if `isTextEmpty` tells that they have no
/// text, and 0.5 if there isn't one confidence per token, so that the mean is unknown.
float calculateConfidence(const DecodedTokens& tokens, bool isTextEmpty);

/// Returns the tokens' text, without "<unk>".
std::string convertTokensToText(std::span<const int> ids, const TokenPieces& vocabulary);

/// The tokens of two windows whose sound may overlap.
struct TokenOverlap {
    std::span<const int> previous, current;
    int maxOverlap; ///< longest repetition to look for at the very beginning of `current`
    /// If `current` doesn't begin with a repetition, one may still begin at any of this many first tokens.
    int searchedCurrentTokens;
    std::optional<std::span<const int>> previousTimestamps = {}, currentTimestamps = {};
    int frameTolerance = ASRConstants::duplicateFrameTolerance; ///< maximum shift of a repeated token
};
/// Returns how many tokens to drop from the front of `current`, because they repeat the end of `previous`.
/// Tokens before the repetition are dropped with it. A repetition has at least two tokens, or one that ends a
/// sentence.
int countDuplicateTokens(const TokenOverlap& overlap, const std::set<int>& punctuationTokens);

} // namespace vantor
