#pragma once

#include "VantorAudio/Transducer/AsrModels.h"

#include <optional>
#include <span>
#include <string_view>
#include <vector>

/// Joins the tokens of overlapping windows of live sound, word by word. A piece is a token's text in the
/// vocabulary. Frames last 80 ms and count from the start of the stream.
namespace vantor::WindowSeam {

using Pieces = std::vector<std::string_view>;
/// Returns the tokens' pieces, as views into the vocabulary. The piece of an unknown token is empty.
Pieces piecesOf(std::span<const int> tokens, const TokenPieces& vocabulary);

constexpr int jitterFrames = 5;     ///< the same token may be shifted by so much between two windows
constexpr int frameTolerance = 10;  ///< equal words that are further apart are two different ones
constexpr int stabilityFrames = 12; ///< frames at the end of a window that may change, in Japanese text

/// Returns the index where the last word starts. Empty if no other word precedes it.
std::optional<int> trailingWordStartIndex(const Pieces& pieces);

/// Returns how many tokens of a window are final: all before the last word, which may be incomplete. Japanese
/// text has no marks between words; there, all but the last second's tokens are final.
int stableTokenCount(const Pieces& pieces, std::span<const int> timestamps,
                     std::optional<AsrModelVersion> modelVersion);
/// Whether the first piece continues a word.
bool opensMidWord(const Pieces& pieces, std::optional<AsrModelVersion> modelVersion);

/// Tokens with their frames and pieces, in lists of the same length.
struct TokenLists {
    std::span<const int> tokens;
    std::span<const int> timestamps;
    Pieces pieces;
};
/// How many tokens to drop at a seam.
struct Dropped {
    int previous = 0; ///< from the end of the previous tokens
    int current = 0;  ///< from the front of the new ones
    bool operator==(const Dropped&) const = default;
};
/// Returns what to drop so that no word appears twice. If the windows disagree about a word, the later window
/// usually wins.
///
/// `trailingWordStart` is the index of the last word in `previous`. `suppressed` contains what the new window
/// heard before that word. The first `stableTokenFloor` previous tokens always stay.
Dropped reconcileFinalWindowSeam(const TokenLists& previous, int trailingWordStart, const TokenLists& current,
                                 const TokenLists& suppressed, int stableTokenFloor);

} // namespace vantor::WindowSeam
