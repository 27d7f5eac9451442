#pragma once

#include "VantorAudio/Transducer/AsrModels.h"

#include <optional>
#include <span>
#include <string_view>
#include <vector>

/// Joins the tokens of overlapping windows of live sound, word by word. Pieces are the tokens' texts in the
/// vocabulary. Frames last 80 ms and count from the start of the stream.
namespace vantor::WindowSeam {

using Pieces = std::vector<std::string_view>;
/// Returns views into the vocabulary; an empty one for an unknown token.
Pieces piecesOf(std::span<const int> tokens, const TokenPieces& vocabulary);

constexpr int jitterFrames = 5;     ///< maximum shift of the same token between two windows
constexpr int frameTolerance = 10;  ///< maximum distance of equal words that can be the same one
constexpr int stabilityFrames = 12; ///< last frames of a window that the next one may correct

/// Returns the index where the last word starts. Empty if no other word precedes it.
std::optional<int> trailingWordStartIndex(const Pieces& pieces);

/// Returns how many tokens of a window are final: all before the last word. Japanese has no marked words, so
/// there it is all but the last second.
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
struct Dropped {
    int previous = 0; ///< from the end of the previous tokens
    int current = 0;  ///< from the front of the new ones
    bool operator==(const Dropped&) const = default;
};
/// Returns what to drop so that nothing appears twice and the later window's version of a word wins.
/// `trailingWordStart` is the start of the last word before the seam, `suppressed` what the new window heard
/// before the seam. The first `stableTokenFloor` previous tokens stay.
Dropped reconcileFinalWindowSeam(const TokenLists& previous, int trailingWordStart, const TokenLists& current,
                                 const TokenLists& suppressed, int stableTokenFloor);

} // namespace vantor::WindowSeam
