#pragma once

#include "VantorAudio/Transducer/AsrModels.h"

#include <optional>
#include <span>
#include <string_view>
#include <vector>

/// Joins the tokens of overlapping windows of live sound, word by word: the new tokens of a window to the old
/// ones of all windows before it. The place where they are joined is the seam. A piece is a token's text in
/// the vocabulary. Frames last 80 ms and count from the start of the stream.
namespace vantor::WindowSeam {

using Pieces = std::vector<std::string_view>;
/// Returns the tokens' pieces, as views into the vocabulary. The piece of an unknown token is empty.
Pieces piecesOf(std::span<const int> tokens, const TokenPieces& vocabulary);

constexpr int jitterFrames = 5;    ///< how differently two windows usually time the same sound
constexpr int frameTolerance = 10; ///< how differently they may time a word; beyond that, it was said twice
constexpr int unstableFrames = 12; ///< in Japanese text, the last second of a window may still change

/// Returns the index where the last word starts, unless that is the first token.
std::optional<int> trailingWordStartIndex(const Pieces& pieces);

/// Returns how many tokens are final: all before the last word, which may be incomplete. Japanese text has no
/// marks between words; there, all but the last second's tokens are final.
int stableTokenCount(const Pieces& pieces, std::span<const int> timestamps,
                     std::optional<AsrModelVersion> modelVersion);
/// Whether the first piece continues a word.
bool opensMidWord(const Pieces& pieces, std::optional<AsrModelVersion> modelVersion);

/// Tokens and their properties, in lists of the same length.
struct TokenLists {
    std::span<const int> tokens;
    std::span<const int> timestamps; ///< the frame in which each token begins
    Pieces pieces;
};
/// How many tokens to drop at a seam.
struct DropCounts {
    int fromOld = 0; ///< from the end of the old tokens
    int fromNew = 0; ///< from the front of the new ones
    bool operator==(const DropCounts&) const = default;
};
/// Returns what to drop so that no word appears twice. Despite the name, this is for every seam of a stream.
/// If the windows disagree about a word, the new one usually wins.
///
/// `trailingWordStart` is the seam: the index of the old token with which the last old word starts.
/// `newBeforeSeam` has the tokens that the new window has heard before the seam. They aren't used as text,
/// but help to tell whether a word was said twice. The first `stableTokenFloor` old tokens are final: they
/// always stay.
DropCounts reconcileFinalWindowSeam(const TokenLists& oldTokens, int trailingWordStart,
                                    const TokenLists& newTokens, const TokenLists& newBeforeSeam,
                                    int stableTokenFloor);

} // namespace vantor::WindowSeam
