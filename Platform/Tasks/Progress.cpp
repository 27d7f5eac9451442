#include "Platform/Tasks/Progress.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace platform {

struct Progress::State : std::enable_shared_from_this<State> {
    /// Locked from a counter down to its children, never upwards.
    mutable std::mutex mutex;
    std::int64_t total = 0, completed = 0;
    std::vector<std::pair<std::shared_ptr<State>, std::int64_t>> children; ///< with their units here
    std::vector<std::weak_ptr<State>> parents;
    std::optional<double> throughput;
    std::function<void(const Progress&)> observer;

    double fraction() const {
        std::lock_guard lock(mutex);
        if (total <= 0) return 0;
        auto done = static_cast<double>(completed);
        for (auto& [child, units] : children) done += static_cast<double>(units) * child->fraction();
        return std::clamp(done / static_cast<double>(total), 0.0, 1.0);
    }

    template<class Change>
    void change(Change apply) {
        {
            std::lock_guard lock(mutex);
            apply();
        }
        tell();
    }

    void tell() {
        std::function<void(const Progress&)> toCall;
        std::vector<std::weak_ptr<State>> above;
        {
            std::lock_guard lock(mutex);
            toCall = observer;
            above = parents;
        }
        if (toCall) toCall(Progress(shared_from_this()));
        for (auto& parent : above)
            if (auto alive = parent.lock()) alive->tell();
    }
};

Progress::Progress(std::int64_t totalUnits) : state_(std::make_shared<State>()) {
    state_->total = totalUnits;
}
Progress::Progress(std::shared_ptr<State> state) : state_(std::move(state)) {}

std::int64_t Progress::totalUnits() const {
    std::lock_guard lock(state_->mutex);
    return state_->total;
}
void Progress::setTotalUnits(std::int64_t units) {
    state_->change([&] { state_->total = units; });
}

std::int64_t Progress::completedUnits() const {
    std::lock_guard lock(state_->mutex);
    std::int64_t completed = state_->completed;
    for (auto& [child, units] : state_->children)
        if (child->fraction() >= 1) completed += units;
    return completed;
}
void Progress::setCompletedUnits(std::int64_t units) {
    state_->change([&] { state_->completed = units; });
}

double Progress::fractionCompleted() const { return state_->fraction(); }
bool Progress::isFinished() const { return state_->fraction() >= 1; }

void Progress::addChild(const Progress& child, std::int64_t units) {
    {
        std::lock_guard lock(child.state_->mutex);
        child.state_->parents.push_back(state_);
    }
    state_->change([&] { state_->children.emplace_back(child.state_, units); });
}

std::optional<double> Progress::throughput() const {
    std::lock_guard lock(state_->mutex);
    return state_->throughput;
}
void Progress::setThroughput(std::optional<double> bytesPerSecond) {
    state_->change([&] { state_->throughput = bytesPerSecond; });
}

void Progress::onChange(std::function<void(const Progress&)> observer) {
    std::lock_guard lock(state_->mutex);
    state_->observer.swap(observer);
}

} // namespace platform
