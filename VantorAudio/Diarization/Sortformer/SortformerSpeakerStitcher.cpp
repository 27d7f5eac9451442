#include "VantorAudio/Diarization/Sortformer/SortformerSpeakerStitcher.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

namespace vantor {
namespace {

/// Matches the slots (speakers' columns) of a window's predictions with those of the recording so far. Tries
/// all permutations, and chooses the one whose pairs of slots are most often active at the same time.
class Assignment {
public:
    Assignment(std::vector<float> affinity, std::size_t slots)
        : affinity_(std::move(affinity)), current_(slots) {
        std::iota(current_.begin(), current_.end(), 0);
        best_ = current_;
        permuteFrom(0);
    }
    /// Returns the window's slot for each slot of the recording.
    const std::vector<std::int64_t>& best() const { return best_; }

private:
    /// Tries all orders of the slots from position `depth` on.
    void permuteFrom(std::size_t depth) {
        const std::size_t slots = current_.size();
        if (depth == slots) {
            float score = 0;
            for (std::size_t slot = 0; slot < slots; ++slot)
                score += affinity_[slot * slots + std::size_t(current_[slot])];
            if (score <= bestScore_) return;
            bestScore_ = score;
            best_ = current_;
            return;
        }
        for (std::size_t i = depth; i < slots; ++i) {
            std::swap(current_[depth], current_[i]);
            permuteFrom(depth + 1);
            std::swap(current_[depth], current_[i]);
        }
    }

    /// How much two slots are active together. Rows are slots of the recording, columns those of the window.
    const std::vector<float> affinity_;
    std::vector<std::int64_t> current_, best_;
    float bestScore_ = std::numeric_limits<float>::lowest();
};

} // namespace

std::vector<std::int64_t> SortformerSpeakerStitcher::alignment(std::span<const float> global,
                                                               std::span<const float> window,
                                                               std::int64_t frames,
                                                               std::int64_t numSpeakers) {
    const auto slots = std::size_t(std::max<std::int64_t>(numSpeakers, 0));
    std::vector<std::int64_t> globalSlots(slots); // for each slot of the window
    std::iota(globalSlots.begin(), globalSlots.end(), 0);
    if (frames <= 0 || slots == 0 || std::min(global.size(), window.size()) / slots < std::size_t(frames))
        return globalSlots;

    std::vector<float> affinity(slots * slots);
    for (std::size_t frame = 0; frame < std::size_t(frames); ++frame) {
        const auto globalRow = global.subspan(frame * slots, slots),
                   windowRow = window.subspan(frame * slots, slots);
        for (std::size_t i = 0; i < slots; ++i)
            for (std::size_t j = 0; j < slots; ++j) affinity[i * slots + j] += globalRow[i] * windowRow[j];
    }
    const Assignment assignment(std::move(affinity), slots);
    for (std::size_t globalSlot = 0; globalSlot < slots; ++globalSlot) {
        const std::int64_t windowSlot = assignment.best()[globalSlot];
        globalSlots[std::size_t(windowSlot)] = std::int64_t(globalSlot);
    }
    return globalSlots;
}

} // namespace vantor
