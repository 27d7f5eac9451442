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

/// A queue that never gets full: if many reports are waiting, a new one replaces the latest.
template<class Report>
class Outbox {
public:
    void add(const Report& report) {
        constexpr std::size_t maxQueueSize = 64;
        std::lock_guard lock(mutex_);
        if (reports_.size() == maxQueueSize) reports_.pop_back();
        reports_.push_back(report);
        changed_.notify_one();
    }
    void end() {
        std::lock_guard lock(mutex_);
        ended_ = true;
        changed_.notify_one();
    }
    /// Returns nullopt at the end.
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

/// Runs `work` in its own task, and passes its reports to `listener` on the caller's thread. Returns or
/// throws what the work does:
///
///     withReports<double>(showFraction, [&](const auto& report) { return copy(file, report); });
///
/// `report` never waits for the listener. A slow listener misses some reports, but never the last. If the
/// listener throws, cancels the work and rethrows the exception. Without a listener, runs the work on the
/// caller's thread, with an empty std::function as `report`, which it must not call.
template<class Report, class Work>
auto withReports(const std::function<void(const Report&)>& listener, const Work& work) {
    using Reporter = std::function<void(const Report&)>;
    using Result = std::invoke_result_t<const Work&, const Reporter&>;
    if (!listener) return work(Reporter());

    detail::Outbox<Report> outbox;
    const Task<Result> task([&]() -> Result {
        struct EndGuard {
            detail::Outbox<Report>& reports;
            ~EndGuard() { reports.end(); }
        } guard{outbox};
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
