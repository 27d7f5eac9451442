#include "VantorAudio/AudioLanguageModel/LFM3AudioPrefill.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace vantor {

std::vector<LFM3AudioChunk> LFM3AudioPrefill::plan(int n, std::vector<int> buckets, bool padFirst,
                                                   int startSlot) {
    std::erase_if(buckets, [](int bucket) { return bucket < 1; });
    std::sort(buckets.begin(), buckets.end(), std::greater());
    std::vector<LFM3AudioChunk> chunks;
    if (buckets.empty()) return chunks;
    int slot = startSlot;
    const auto add = [&](int q, int nPad) {
        chunks.push_back({slot, q, nPad});
        slot += q;
        n -= q - nPad;
    };
    // Pads the rows that don't fill a call of the largest size. Uses the smallest call that has room for
    // them.
    if (const int rest = n % buckets.front(); padFirst && startSlot == 0 && rest > 0) {
        const int smallest =
            *std::find_if(buckets.rbegin(), buckets.rend(), [&](int bucket) { return bucket >= rest; });
        add(smallest, smallest - rest);
    }
    for (const int bucket : buckets)
        while (n >= bucket) add(bucket, 0);
    while (n > 0) add(1, 0);
    return chunks;
}

void LFM3AudioPrefill::writeMask(const LFM3AudioChunk& chunk, int nPad, int firstSlot, int width, int window,
                                 platform::Float16* mask) {
    constexpr platform::Float16 masked = -30000, visible = 0; // -30000 is so low that a slot is ignored
    for (int slot = chunk.slotStart; slot < chunk.slotStart + chunk.q; ++slot, mask += width) {
        const int first = std::max(slot >= nPad ? nPad : 0, slot - window + 1);
        const int from = std::clamp(first - firstSlot, 0, width),
                  to = std::clamp(slot + 1 - firstSlot, from, width);
        std::fill(mask, mask + from, masked);
        std::fill(mask + from, mask + to, visible);
        std::fill(mask + to, mask + width, masked);
    }
}

LFM3AudioRope::LFM3AudioRope(double theta, int pairs, int headDim) : headDim_(headDim) {
    for (int i = 0; i < headDim / 2; ++i)
        invFreq_.push_back(i < pairs ? 1 / std::pow(float(theta), float(2 * i) / float(headDim)) : 0);
}

void LFM3AudioRope::write(int firstPosition, int rows, platform::Float16* cosines,
                          platform::Float16* sines) const {
    const auto pairCount = std::ptrdiff_t(invFreq_.size());
    for (int row = 0; row < rows; ++row, cosines += headDim_, sines += headDim_)
        for (std::ptrdiff_t i = 0; i < pairCount; ++i) {
            const float angle = invFreq_[std::size_t(i)] * float(firstPosition + row);
            cosines[i] = cosines[pairCount + i] = platform::Float16(std::cos(angle));
            sines[i] = sines[pairCount + i] = platform::Float16(std::sin(angle));
        }
}

} // namespace vantor
