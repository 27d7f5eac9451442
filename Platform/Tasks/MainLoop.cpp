#include "Platform/Tasks/MainLoop.h"

#include <algorithm>

namespace platform {

void ManualMainLoop::post(std::function<void()> function) { after(0, std::move(function)); }

void ManualMainLoop::after(double seconds, std::function<void()> function) {
    std::lock_guard lock(mutex_);
    queue_.emplace(std::pair(now_ + std::max(seconds, 0.0), nextId_++), std::move(function));
}

std::size_t ManualMainLoop::runDue() {
    for (std::size_t count = 0;; ++count) {
        std::function<void()> function;
        {
            std::lock_guard lock(mutex_);
            if (queue_.empty() || queue_.begin()->first.first > now_) return count;
            function = std::move(queue_.begin()->second);
            queue_.erase(queue_.begin());
        }
        function();
    }
}

void ManualMainLoop::advance(double seconds) {
    const double end = nowSeconds() + seconds;
    for (;;) {
        runDue();
        std::lock_guard lock(mutex_);
        if (queue_.empty() || queue_.begin()->first.first > end) {
            now_ = end;
            return;
        }
        now_ = queue_.begin()->first.first;
    }
}

double ManualMainLoop::nowSeconds() const {
    std::lock_guard lock(mutex_);
    return now_;
}

} // namespace platform
