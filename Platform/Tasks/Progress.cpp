#include "Platform/Tasks/Progress.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace platform {

struct Progress::State {
    /// Counters are locked from a parent down to its children, never upwards, so that they can't wait for
    /// each other.
    mutable std::mutex mutex;
    std::int64_t total = 0, completed = 0;
    std::vector<std::pair<std::shared_ptr<State>, std::int64_t>> children; ///< with their weights
    std::optional<double> throughput;

    double fraction() const {
        std::lock_guard lock(mutex);
        if (total <= 0) return 0;
        auto done = static_cast<double>(completed);
        for (auto& [child, units] : children) done += static_cast<double>(units) * child->fraction();
        return std::clamp(done / static_cast<double>(total), 0.0, 1.0);
    }
};

Progress::Progress(std::int64_t totalUnits) : state_(std::make_shared<State>()) {
    state_->total = totalUnits;
}

std::int64_t Progress::totalUnits() const {
    std::lock_guard lock(state_->mutex);
    return state_->total;
}
void Progress::setTotalUnits(std::int64_t units) {
    std::lock_guard lock(state_->mutex);
    state_->total = units;
}

std::int64_t Progress::completedUnits() const {
    std::lock_guard lock(state_->mutex);
    std::int64_t completed = state_->completed;
    for (auto& [child, units] : state_->children)
        if (child->fraction() >= 1) completed += units;
    return completed;
}
void Progress::setCompletedUnits(std::int64_t units) {
    std::lock_guard lock(state_->mutex);
    state_->completed = units;
}

double Progress::fractionCompleted() const { return state_->fraction(); }
bool Progress::isFinished() const { return state_->fraction() >= 1; }

void Progress::addChild(const Progress& child, std::int64_t units) {
    std::lock_guard lock(state_->mutex);
    state_->children.emplace_back(child.state_, units);
}

std::optional<double> Progress::throughput() const {
    std::lock_guard lock(state_->mutex);
    return state_->throughput;
}
void Progress::setThroughput(std::optional<double> bytesPerSecond) {
    std::lock_guard lock(state_->mutex);
    state_->throughput = bytesPerSecond;
}

} // namespace platform
