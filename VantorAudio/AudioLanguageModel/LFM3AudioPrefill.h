#pragma once

#include "Platform/Models/Float16.h"

#include <vector>

namespace vantor {

/// One call of the decoder.
struct LFM3AudioChunk {
    int slotStart = 0; ///< the first slot of the cache that it writes
    int q = 0;         ///< rows
    int nPad = 0;      ///< of them, at the front, without meaning
    bool operator==(const LFM3AudioChunk&) const = default;
};

namespace LFM3AudioPrefill {

/// Cuts `n` rows into calls of the sizes that there are functions for. Only an empty cache can begin with
/// padding; otherwise what is left over goes in row by row.
std::vector<LFM3AudioChunk> plan(int n, std::vector<int> buckets, bool padFirst, int startSlot);

/// Writes which slots each row of a call sees: those of the last `window` up to its own, and none of the
/// first `nPad`, unless it is one of them. A row of the mask has `width` columns, the first for `firstSlot`.
void writeMask(const LFM3AudioChunk& chunk, int nPad, int firstSlot, int width, int window,
               platform::Float16* mask);

} // namespace LFM3AudioPrefill

/// By how much each pair of a row's values rotates from one position to the next.
class LFM3AudioRope {
public:
    LFM3AudioRope() = default;
    LFM3AudioRope(double theta, int pairs, int headDim);

    /// Writes `rows` rows of `headDim` values.
    void write(int firstPosition, int rows, platform::Float16* cosines, platform::Float16* sines) const;

private:
    int headDim_ = 0;
    std::vector<float> invFreq_;
};

} // namespace vantor
