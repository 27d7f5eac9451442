#pragma once

#include "Platform/Models/Float16.h"

#include <vector>

namespace vantor {

/// One call of the decoder.
struct LFM3AudioChunk {
    int slotStart = 0; ///< the first cache slot that it writes
    int q = 0;         ///< rows
    int nPad = 0;      ///< padding rows at the front
    bool operator==(const LFM3AudioChunk&) const = default;
};

namespace LFM3AudioPrefill {

/// Splits `n` rows into calls of the sizes in `buckets`. Only an empty cache can begin with padding;
/// otherwise the remaining rows are passed one by one.
std::vector<LFM3AudioChunk> plan(int n, std::vector<int> buckets, bool padFirst, int startSlot);

/// Writes the attention mask of a call. Each row sees the last `window` slots up to its own, but not the
/// `nPad` padding slots, unless it is one of them. The mask has `width` columns, starting at `firstSlot`.
void writeMask(const LFM3AudioChunk& chunk, int nPad, int firstSlot, int width, int window,
               platform::Float16* mask);

} // namespace LFM3AudioPrefill

/// Rotary position embedding: how far each pair of a row's values rotates from one position to the next.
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
