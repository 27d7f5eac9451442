#include "Platform/Tasks/MainLoop.h"

#include <algorithm>
#include <chrono>

namespace platform {

void ManualMainLoop::post(std::function<void()> function) { after(0, std::move(function)); }

void ManualMainLoop::after(double seconds, std::function<void()> function) {
    std::lock_guard lock(mutex_);
    queue_.emplace(Position{now_ + std::max(seconds, 0.0), nextId_++}, std::move(function));
    posted_.notify_all();
}

/// Returns whether a function is due. Call this with the lock held.
bool ManualMainLoop::isDue() const { return !queue_.empty() && queue_.begin()->first.dueAt <= now_; }

/// Runs the next function that is due. Returns false if there is none.
bool ManualMainLoop::runNext() {
    std::function<void()> function;
    {
        std::lock_guard lock(mutex_);
        if (!isDue()) return false;
        function = std::move(queue_.begin()->second);
        queue_.erase(queue_.begin());
    }
    function();
    return true;
}

std::size_t ManualMainLoop::runDue() {
    std::size_t count = 0;
    while (runNext()) ++count;
    return count;
}

bool ManualMainLoop::runUntil(const std::function<bool()>& condition, double realSeconds) {
    const double deadline = clocks::steadySeconds() + realSeconds;
    while (!condition()) {
        if (runNext()) continue;
        if (clocks::steadySeconds() > deadline) return false;
        // A condition may also change without a post.
        std::unique_lock lock(mutex_);
        posted_.wait_for(lock, std::chrono::milliseconds(10), [this] { return isDue(); });
    }
    return true;
}

void ManualMainLoop::advance(double seconds) {
    const double end = steadySeconds() + seconds;
    for (;;) {
        runDue();
        std::lock_guard lock(mutex_);
        if (queue_.empty() || queue_.begin()->first.dueAt > end) {
            now_ = end;
            return;
        }
        now_ = queue_.begin()->first.dueAt;
    }
}

Date ManualMainLoop::now() const {
    std::lock_guard lock(mutex_);
    return start + (now_ + clockAdjustment_);
}

double ManualMainLoop::steadySeconds() const {
    std::lock_guard lock(mutex_);
    return now_;
}

void ManualMainLoop::adjustClock(double seconds) {
    std::lock_guard lock(mutex_);
    clockAdjustment_ += seconds;
}

} // namespace platform
