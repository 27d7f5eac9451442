#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <map>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

namespace vantor {

/// A token and its place in a long recording. Frames last 80 ms and count from the recording's start.
struct RecognizedToken {
    int token = 0;
    int timestamp = 0; ///< frame in which it begins
    float confidence = 0;
    int duration = 0; ///< in frames
    bool operator==(const RecognizedToken&) const = default;
};
using RecognizedTokens = std::vector<RecognizedToken>;

/// The frames of a long recording that are decoded for one window.
struct WindowFrames {
    int decodeStart = 0; ///< the first frame; may be a little before the window, to prepare the decoder
    int end = 0;         ///< the frame after the last one
    bool operator==(const WindowFrames&) const = default;
};

/// Joins the tokens of a recording's overlapping windows without repeating any or cutting words. Merge the
/// windows from left to right with `mergeChunks`, then call `enforceMonotonicTimestamps` and
/// `collapseSeamWordDuplicates`.
///
/// Windows are cut and joined (spliced) between words. A token is called splice-safe if the text may be cut
/// before it.
namespace TokenMerge {

/// Whether the piece, a token's text in the vocabulary, has only punctuation and symbols. "▁", which marks
/// the start of a word, counts as a symbol. False for an empty piece.
bool isPunctuationPiece(std::string_view piece);
/// Whether the text may be cut before this piece, because it starts a word or is punctuation.
bool isSpliceSafePiece(std::string_view piece);
/// Returns all tokens before which the text may be cut, or nothing if the vocabulary is empty.
std::optional<std::set<int>> spliceSafeTokenIds(const TokenPieces& vocabulary);
/// Groups tokens that differ only in upper and lower case. Maps each to the token that represents its group.
std::map<int, int> caseVariantCanonicalIds(const TokenPieces& vocabulary);

/// What `mergeChunks` needs to know about the vocabulary and the windows.
struct Rules {
    /// From TokenMerge::spliceSafeTokenIds. If unset, the text may be cut anywhere, as in Japanese, whose
    /// vocabulary doesn't mark words.
    std::optional<std::set<int>> spliceSafeTokenIds = {};
    std::map<int, int> caseVariantIds = {}; ///< from `caseVariantCanonicalIds`
    double overlapSeconds = 2;              ///< how much sound two windows have in common
};
/// The windows before and after a seam. Both contain some of the same tokens, whose times may differ. If
/// `mergeChunks` knows the windows, such a token gets its time from the later one (`right`) or, if the token
/// is at the very start of that window, usually from the earlier one.
struct SeamWindows {
    WindowFrames left, right;
};
/// Appends the tokens of the next window (`right`) to those of all windows before it.
RecognizedTokens mergeChunks(const RecognizedTokens& left, const RecognizedTokens& right, const Rules& rules,
                             const std::optional<SeamWindows>& seam = {});

/// If a token begins before the previous one, sets its time to that of the previous one.
RecognizedTokens enforceMonotonicTimestamps(RecognizedTokens tokens);
/// At a seam, the same word may appear twice, once with capitals: "the The". Removes the capitalised one if
/// the two words begin at most `overlapSeconds` apart.
RecognizedTokens collapseSeamWordDuplicates(const RecognizedTokens& tokens, const TokenPieces& vocabulary,
                                            double overlapSeconds = 2);

} // namespace TokenMerge
} // namespace vantor
