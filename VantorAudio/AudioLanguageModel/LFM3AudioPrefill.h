#pragma once

#include "Platform/Models/Float16.h"

#include <vector>

namespace vantor {

/// One call of the decoder, which reads `q` rows and writes them into its cache.
struct LFM3AudioChunk {
    int slotStart = 0; ///< the first cache slot that it writes
    int q = 0;         ///< rows
    int nPad = 0;      ///< padding rows at the front
    bool operator==(const LFM3AudioChunk&) const = default;
};

/// Helpers for reading a prompt with few calls, which is called prefill.
namespace LFM3AudioPrefill {

/// Divides `n` rows into calls. `buckets` are the possible numbers of rows per call, and remaining rows are
/// read one by one. With buckets of 4 and 16, 22 rows become calls of 16, 4, 1 and 1.
///
/// With `padFirst`, an empty cache (`startSlot` 0) begins with padding rows instead, so that no rows remain.
/// The example then becomes two calls of 16, the first of which has 10 padding rows.
std::vector<LFM3AudioChunk> plan(int n, std::vector<int> buckets, bool padFirst, int startSlot);

/// Writes the attention mask of a call, which says which cache slots each row sees: 0 for these, -30000 for
/// any other. The mask has a line of `width` values for each row, beginning with the value for the slot
/// `firstSlot`.
///
/// A row sees its own slot and those before it, `window` in all. The first `nPad` slots contain padding,
/// which only padding rows see.
void writeMask(const LFM3AudioChunk& chunk, int nPad, int firstSlot, int width, int window,
               platform::Float16* mask);

} // namespace LFM3AudioPrefill

/// The rotary position embedding, which tells the decoder where each row is. It rotates pairs of a row's
/// values by angles that grow with the row's position.
class LFM3AudioRope {
public:
    LFM3AudioRope() = default;
    /// A row has `headDim` / 2 pairs of values, of which the first `pairs` rotate. Each pair rotates more
    /// slowly than the one before. The greater `theta` is, the greater is the difference.
    LFM3AudioRope(double theta, int pairs, int headDim);

    /// Writes the cosines and sines of the angles for `rows` positions, `headDim` values each.
    void write(int firstPosition, int rows, platform::Float16* cosines, platform::Float16* sines) const;

private:
    int headDim_ = 0;
    std::vector<float> invFreq_; ///< each pair's angle from one position to the next; 0 if it doesn't rotate
};

} // namespace vantor
