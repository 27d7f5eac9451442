#pragma once

#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"

#include <cstddef>
#include <exception>
#include <functional>
#include <utility>

namespace vantor {

/// Does several pieces of work at once, and hands each result to the thread that adds them as soon as it is
/// there. One thread uses it; what is at work when it goes is cancelled and waited for.
template<class Result>
class Workers {
public:
    using Handler = std::function<void(std::size_t index, Result result)>;
    Workers(int count, Handler handler) : count_(count), handler_(std::move(handler)) {}

    /// Waits until a worker is free. Throws the first failure of any piece of work, what the handler throws,
    /// and platform::CancellationError.
    void add(std::size_t index, std::function<Result()> work) {
        while (working_ >= count_) handleNext();
        const std::function<void()> body = [results = results_, index, work = std::move(work)]() mutable {
            try {
                results.push({index, work()});
            } catch (...) {
                results.finish(std::current_exception());
                throw;
            }
        };
        ++working_;
        try {
            group_.add(body);
        } catch (const std::exception&) {
            body(); // the system has no thread left
        }
    }
    /// Waits for the rest; throws as `add` does.
    void finish() {
        while (working_ > 0) handleNext();
    }

private:
    void handleNext() {
        auto next = results_.next();
        --working_;
        handler_(next->first, std::move(next->second));
    }

    const int count_;
    const Handler handler_;
    int working_ = 0;
    platform::Stream<std::pair<std::size_t, Result>> results_;
    platform::TaskGroup<> group_;
};

} // namespace vantor
