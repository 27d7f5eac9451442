#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <map>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

namespace vantor {

/// A token and its place in a long recording. Frames are the encoder's, 80 ms each, counted from its start.
struct RecognizedToken {
    int token = 0;
    int timestamp = 0; ///< frame
    float confidence = 0;
    int duration = 0; ///< frames
    bool operator==(const RecognizedToken&) const = default;
};
using RecognizedTokens = std::vector<RecognizedToken>;

/// The frames of a long recording that one window covers.
struct WindowFrames {
    int decodeStart = 0;
    int end = 0; ///< exclusive
    bool operator==(const WindowFrames&) const = default;
};

/// Joins the tokens of a recording's overlapping windows without repeating any or cutting words. Merge the
/// windows from left to right with `mergeChunks`, then put the times in order and call
/// `collapseSeamWordDuplicates`.
namespace TokenMerge {

/// Whether the piece has only punctuation and symbols, including "▁". False for an empty piece.
bool isPunctuationPiece(std::string_view piece);
/// Whether tokens may be cut before the piece: it starts a word, or isn't part of one.
bool isSpliceSafePiece(std::string_view piece);
/// Returns all such tokens. Unset without a vocabulary.
std::optional<std::set<int>> spliceSafeTokenIds(const TokenPieces& vocabulary);
/// Maps each token that the vocabulary also has in another case to the one that represents all its variants.
std::map<int, int> caseVariantCanonicalIds(const TokenPieces& vocabulary);

struct Rules {
    /// Unset if the vocabulary doesn't mark words, as in Japanese: then a cut may be anywhere.
    std::optional<std::set<int>> spliceSafeTokenIds = {};
    std::map<int, int> caseVariantIds = {};
    double overlapSeconds = 2;
};
/// The windows before and after a seam. If they are known, a token of both gets its time from the window
/// where it is further from the edge.
struct SeamWindows {
    WindowFrames left, right;
};
RecognizedTokens mergeChunks(const RecognizedTokens& left, const RecognizedTokens& right, const Rules& rules,
                             const std::optional<SeamWindows>& seam = {});

/// Moves tokens that begin before the previous one to its time.
RecognizedTokens enforceMonotonicTimestamps(RecognizedTokens tokens);
/// Removes the capitalised one of two equal words that follow each other at a seam: "the The".
RecognizedTokens collapseSeamWordDuplicates(const RecognizedTokens& tokens, const TokenPieces& vocabulary,
                                            double overlapSeconds = 2);

} // namespace TokenMerge
} // namespace vantor
