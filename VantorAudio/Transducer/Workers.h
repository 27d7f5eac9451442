#pragma once

#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"

#include <cstddef>
#include <exception>
#include <functional>
#include <utility>

namespace vantor {

/// Runs several jobs in parallel. For use by one thread. The destructor cancels running jobs and waits for
/// them.
///
/// `add` and `finish` may have to wait for a job. They then pass its result to the handler, on the thread
/// that called them.
template<class Result>
class Workers {
public:
    using Handler = std::function<void(std::size_t index, Result result)>;
    Workers(int workerCount, Handler handler) : workerCount_(workerCount), handler_(std::move(handler)) {}

    /// Starts a job as soon as a worker is free. Throws the first error of any job, the handler's errors and
    /// platform::CancellationError.
    void add(std::size_t index, std::function<Result()> work) {
        while (runningJobs_ >= workerCount_) handleNext();
        const std::function<void()> body = [results = results_, index, work = std::move(work)]() mutable {
            try {
                results.push({index, work()});
            } catch (...) {
                results.finish(std::current_exception());
                throw;
            }
        };
        ++runningJobs_;
        try {
            group_.add(body);
        } catch (const std::exception&) {
            body(); // the system has no thread left
        }
    }
    /// Waits for the remaining jobs. Throws like `add`.
    void finish() {
        while (runningJobs_ > 0) handleNext();
    }

private:
    void handleNext() {
        auto next = results_.next();
        --runningJobs_;
        handler_(next->first, std::move(next->second));
    }

    const int workerCount_;
    const Handler handler_;
    int runningJobs_ = 0;
    platform::Stream<std::pair<std::size_t, Result>> results_;
    platform::TaskGroup<> group_;
};

} // namespace vantor
