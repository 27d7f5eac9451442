#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <map>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

namespace vantor {

/// A token where it was heard in a long recording. Frames are the encoder's, of 80 ms, from its start.
struct HeardToken {
    int token = 0;
    int timestamp = 0; ///< frame
    float confidence = 0;
    int duration = 0; ///< frames
    bool operator==(const HeardToken&) const = default;
};
using HeardTokens = std::vector<HeardToken>;

/// The frames that one window of a long recording heard.
struct WindowFrames {
    int decodeStart = 0;
    int end = 0; ///< exclusive
    bool operator==(const WindowFrames&) const = default;
};

/// Joins what overlapping windows of a recording heard: what both heard stands once, and no word is cut. Fold
/// the windows from left to right with `mergeChunks`, then bring the times into order and call
/// `collapseSeamWordDuplicates`.
namespace TokenMerge {

/// Nothing but punctuation and symbols, of which "▁" is one. Not for an empty piece.
bool isPunctuationPiece(std::string_view piece);
/// Whether a cut may fall before the piece: it starts a word, or is no part of one.
bool isSpliceSafePiece(std::string_view piece);
/// All such tokens; nothing without a vocabulary.
std::optional<std::set<int>> spliceSafeTokenIds(const TokenPieces& vocabulary);
/// For each token that also stands in the vocabulary in another case: the one that stands for them all.
std::map<int, int> caseVariantCanonicalIds(const TokenPieces& vocabulary);

struct Rules {
    /// Nothing where the vocabulary marks no words, as in Japanese: then a cut may fall anywhere.
    std::optional<std::set<int>> spliceSafeTokenIds = {};
    std::map<int, int> caseVariantIds = {};
    double overlapSeconds = 2;
};
/// The windows before and after a seam. Where they are known, a token of both takes the time of the window
/// that heard it farther from its edge.
struct SeamWindows {
    WindowFrames left, right;
};
HeardTokens mergeChunks(const HeardTokens& left, const HeardTokens& right, const Rules& rules,
                        const std::optional<SeamWindows>& seam = {});

/// No token begins before the one in front of it.
HeardTokens enforceMonotonicTimestamps(HeardTokens tokens);
/// Removes the capitalised one of two equal words that follow each other at a seam: "the The".
HeardTokens collapseSeamWordDuplicates(const HeardTokens& tokens, const TokenPieces& vocabulary,
                                       double overlapSeconds = 2);

} // namespace TokenMerge
} // namespace vantor
