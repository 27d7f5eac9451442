#pragma once

#include "VantorAudio/Transducer/AsrModels.h"

#include <optional>
#include <span>
#include <string_view>
#include <vector>

/// Joins what overlapping windows of live sound heard, word by word. Pieces are the vocabulary's texts of the
/// tokens; frames count 80 ms from the start of the stream.
namespace vantor::WindowSeam {

using Pieces = std::vector<std::string_view>;
/// Parts of the vocabulary; empty for a token that it lacks.
Pieces piecesOf(std::span<const int> tokens, const TokenPieces& vocabulary);

constexpr int jitterFrames = 5;     ///< by which the same token may move from one window to the next
constexpr int frameTolerance = 10;  ///< within which two words can be the same one
constexpr int stabilityFrames = 12; ///< at a window's end, that the next window may hear otherwise

/// Where the last word starts; nothing when the text has no other word before it.
std::optional<int> trailingWordStartIndex(const Pieces& pieces);

/// How many tokens of a window are final: all before the last word, or, in Japanese, which marks no words,
/// all but the last second's.
int stableTokenCount(const Pieces& pieces, std::span<const int> timestamps,
                     std::optional<AsrModelVersion> modelVersion);
/// Whether the first piece goes on with a word.
bool opensMidWord(const Pieces& pieces, std::optional<AsrModelVersion> modelVersion);

/// Tokens, their pieces and frames: as many of each.
struct Heard {
    std::span<const int> tokens;
    std::span<const int> timestamps;
    Pieces pieces;
};
struct Dropped {
    int previous = 0; ///< from the end of what was heard before
    int current = 0;  ///< from the front of what is new
    bool operator==(const Dropped&) const = default;
};
/// What to leave out so that nothing stands twice and the later window's view of a word wins.
/// `trailingWordStart` is where the last word before the seam starts, `suppressed` what the new window heard
/// before it. The first `stableTokenFloor` previous tokens stay.
Dropped reconcileFinalWindowSeam(const Heard& previous, int trailingWordStart, const Heard& current,
                                 const Heard& suppressed, int stableTokenFloor);

} // namespace vantor::WindowSeam
