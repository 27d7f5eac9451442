#include "VantorAudio/AudioLanguageModel/LFM3AudioPrefill.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace vantor {

std::vector<LFM3AudioChunk> LFM3AudioPrefill::plan(int rowCount, std::vector<int> buckets, bool padFirst,
                                                   int startSlot) {
    std::erase_if(buckets, [](int bucket) { return bucket < 1; });
    std::sort(buckets.begin(), buckets.end(), std::greater());
    std::vector<LFM3AudioChunk> calls;
    if (buckets.empty()) return calls;
    int slot = startSlot, remainingRows = rowCount;
    const auto addCall = [&](int rows, int paddingRows) {
        calls.push_back({slot, rows, paddingRows});
        slot += rows;
        remainingRows -= rows - paddingRows;
    };
    // The first call gets the rows that don't fill a call of the largest size. It is the smallest call that
    // has room for them, and the rest of it is padding. Only slots at the start of the cache can be padding.
    const int surplusRows = rowCount % buckets.front();
    if (padFirst && startSlot == 0 && surplusRows > 0) {
        const int smallest = *std::find_if(buckets.rbegin(), buckets.rend(),
                                           [&](int bucket) { return bucket >= surplusRows; });
        addCall(smallest, smallest - surplusRows);
    }
    for (const int bucket : buckets)
        while (remainingRows >= bucket) addCall(bucket, /*paddingRows=*/0);
    // Single rows are always possible, because the decoder also reads its answers one by one.
    while (remainingRows > 0) addCall(1, /*paddingRows=*/0);
    return calls;
}

void LFM3AudioPrefill::writeMask(const LFM3AudioChunk& chunk, int paddingSlots, int firstMaskSlot, int width,
                                 int window, platform::Float16* mask) {
    constexpr platform::Float16 visible = 0;
    constexpr platform::Float16 ignored = -30000;  // any large negative number that half precision can store
    const int endSlot = chunk.slotStart + chunk.q; // each row of the call has a slot
    for (int slot = chunk.slotStart; slot < endSlot; ++slot, mask += width) {
        const bool isPadding = slot < paddingSlots;
        // Padding rows see the padding, because each row must see at least itself. Their results aren't used.
        const int firstVisible = std::max(isPadding ? 0 : paddingSlots, slot - window + 1);
        // The columns of the visible slots, as far as the mask covers them.
        const int begin = std::clamp(firstVisible - firstMaskSlot, 0, width),
                  end = std::clamp(slot + 1 - firstMaskSlot, begin, width);
        std::fill(mask, mask + begin, ignored);
        std::fill(mask + begin, mask + end, visible);
        std::fill(mask + end, mask + width, ignored);
    }
}

LFM3AudioRope::LFM3AudioRope(double theta, int rotatingPairs, int headDim) : headDim_(headDim) {
    for (int i = 0; i < headDim / 2; ++i)
        angleSteps_.push_back(i < rotatingPairs ? 1 / std::pow(float(theta), float(2 * i) / float(headDim))
                                                : 0);
}

void LFM3AudioRope::write(int firstPosition, int rows, platform::Float16* cosines,
                          platform::Float16* sines) const {
    const auto pairCount = std::ptrdiff_t(angleSteps_.size());
    for (int row = 0; row < rows; ++row, cosines += headDim_, sines += headDim_)
        for (std::ptrdiff_t i = 0; i < pairCount; ++i) {
            // The two values of a pair are half a row apart. Both rotate by the same angle.
            const float angle = angleSteps_[std::size_t(i)] * float(firstPosition + row);
            cosines[i] = cosines[pairCount + i] = platform::Float16(std::cos(angle));
            sines[i] = sines[pairCount + i] = platform::Float16(std::sin(angle));
        }
}

} // namespace vantor
