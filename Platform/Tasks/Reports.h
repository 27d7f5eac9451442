#pragma once

#include "Platform/Tasks/Task.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <type_traits>
#include <utility>

namespace platform {

namespace detail {

/// Never full: the newest report takes the place of the one before it when many wait.
template<class Report>
class Outbox {
public:
    void add(const Report& report) {
        constexpr std::size_t longestQueue = 64;
        std::lock_guard lock(mutex_);
        if (reports_.size() == longestQueue) reports_.pop_back();
        reports_.push_back(report);
        changed_.notify_one();
    }
    void end() {
        std::lock_guard lock(mutex_);
        ended_ = true;
        changed_.notify_one();
    }
    /// Nothing at the end.
    std::optional<Report> next() {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return ended_ || !reports_.empty(); });
        if (reports_.empty()) return std::nullopt;
        std::optional<Report> report(std::move(reports_.front()));
        reports_.pop_front();
        return report;
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Report> reports_;
    bool ended_ = false;
};

} // namespace detail

/// Calls `work` with a function for its reports, and `listener` on the caller's thread with each of them. The
/// work has a task of its own and never waits for the listener; a slow one misses reports, but not the last.
/// Returns or throws what the work does. What the listener throws cancels the work. Without a listener the
/// work gets an empty function, on the caller's thread.
template<class Report, class Work>
auto withReports(const std::function<void(const Report&)>& listener, const Work& work) {
    using Reporter = std::function<void(const Report&)>;
    using Result = std::invoke_result_t<const Work&, const Reporter&>;
    if (!listener) return work(Reporter());

    detail::Outbox<Report> outbox;
    const Task<Result> task([&]() -> Result {
        struct End {
            detail::Outbox<Report>& of;
            ~End() { of.end(); }
        } end{outbox};
        return work([&](const Report& report) { outbox.add(report); });
    });
    try {
        while (const auto report = outbox.next()) listener(*report);
    } catch (...) {
        task.cancel();
        task.wait();
        throw;
    }
    return task.value();
}

} // namespace platform
