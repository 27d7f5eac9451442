#include "VantorAudio/Diarization/Sortformer/SortformerSpeakerStitcher.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

namespace vantor {
namespace {

/// Finds the best match between the recording's slots and the window's by trying all permutations. A
/// permutation is better the more often the slots that it pairs are active at the same time.
class Assignment {
public:
    Assignment(std::vector<float> affinity, std::size_t slots)
        : affinity_(std::move(affinity)), current_(slots) {
        std::iota(current_.begin(), current_.end(), 0);
        best_ = current_;
        permuteFrom(0);
    }
    const std::vector<std::int64_t>& best() const { return best_; }

private:
    void permuteFrom(std::size_t depth) {
        if (depth == current_.size()) {
            float score = 0;
            for (std::size_t slot = 0; slot < depth; ++slot)
                score += affinity_[slot * depth + std::size_t(current_[slot])];
            if (score <= bestScore_) return;
            bestScore_ = score;
            best_ = current_;
            return;
        }
        for (std::size_t i = depth; i < current_.size(); ++i) {
            std::swap(current_[depth], current_[i]);
            permuteFrom(depth + 1);
            std::swap(current_[depth], current_[i]);
        }
    }

    /// How much two slots are active together: one row per slot of the recording, one column per slot of the
    /// window.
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
    std::vector<std::int64_t> result(slots);
    std::iota(result.begin(), result.end(), 0);
    if (frames <= 0 || slots == 0 || std::min(global.size(), window.size()) / slots < std::size_t(frames))
        return result;

    std::vector<float> affinity(slots * slots);
    for (std::size_t frame = 0; frame < std::size_t(frames) * slots; frame += slots)
        for (std::size_t i = 0; i < slots; ++i)
            for (std::size_t j = 0; j < slots; ++j)
                affinity[i * slots + j] += global[frame + i] * window[frame + j];
    const Assignment assignment(std::move(affinity), slots);
    for (std::size_t slot = 0; slot < slots; ++slot)
        result[std::size_t(assignment.best()[slot])] = std::int64_t(slot);
    return result;
}

} // namespace vantor
