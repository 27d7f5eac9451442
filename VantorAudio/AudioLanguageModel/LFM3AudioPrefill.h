#pragma once

#include "Platform/Models/Float16.h"

#include <vector>

namespace vantor {

/// One call of the decoder. In a call, it reads several rows, each of which stands for a token of text or
/// 80 ms of audio, and remembers each row in a slot of its cache.
struct LFM3AudioChunk {
    int slotStart = 0; ///< the first cache slot that the call writes
    int q = 0;         ///< number of rows (queries), including the padding
    int nPad = 0;      ///< number of padding rows, which come first
    bool operator==(const LFM3AudioChunk&) const = default;
};

/// Helpers for reading a prompt with few calls, which is called prefill.
namespace LFM3AudioPrefill {

/// Divides the rows of a prompt into calls. `buckets` are the possible numbers of rows per call, and
/// remaining rows are read one by one. With buckets of 4 and 16, 22 rows become calls of 16, 4, 1 and 1.
///
/// With `padFirst`, if the cache is empty (`startSlot` 0), the remainder comes first, and is padded. The 22
/// rows then become two calls of 16, the first of which begins with 10 rows of padding.
std::vector<LFM3AudioChunk> plan(int rowCount, std::vector<int> buckets, bool padFirst, int startSlot);

/// Writes the attention mask of a call. For each row that the call reads, it tells which cache slots the
/// decoder takes into account: 0 for these, -30000 for any other. There are `width` values per row, the first
/// of which is for the slot `firstMaskSlot`.
///
/// The decoder takes `window` slots into account: the row's own one and those just before it. The first
/// `paddingSlots` slots of the cache contain padding rows. All other rows ignore these slots.
void writeMask(const LFM3AudioChunk& chunk, int paddingSlots, int firstMaskSlot, int width, int window,
               platform::Float16* mask);

} // namespace LFM3AudioPrefill

/// The rotary position embedding, which tells the decoder where each row is. It rotates pairs of a row's
/// values by angles that grow with the row's position.
class LFM3AudioRope {
public:
    LFM3AudioRope() = default;
    /// A row has `headDim` / 2 pairs of values, of which the first `rotatingPairs` rotate. Each pair rotates
    /// more slowly than the one before. A greater `theta` slows down all pairs but the first.
    LFM3AudioRope(double theta, int rotatingPairs, int headDim);

    /// Writes `headDim` cosines and `headDim` sines for each of `rows` positions: those of the angle by which
    /// each value rotates. The two values of a pair have the same angle.
    void write(int firstPosition, int rows, platform::Float16* cosines, platform::Float16* sines) const;

private:
    int headDim_ = 0;
    std::vector<float> angleSteps_; ///< by how much each pair rotates from one position to the next
};

} // namespace vantor
