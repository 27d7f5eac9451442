#pragma once

#include "Platform/System/Host.h"
#include "Platform/Tasks/Task.h"

#include <algorithm>
#include <cstddef>
#include <exception>
#include <type_traits>
#include <utility>
#include <vector>

namespace platform {

/// What a function has returned, or the exception that ended it.
template<class T>
struct Outcome {
    T value{};
    std::exception_ptr failure; ///< null on success

    /// Calls `work` and returns its outcome. Never throws.
    template<class Work>
    static Outcome of(Work&& work) {
        try {
            return {work(), nullptr};
        } catch (...) {
            return {{}, std::current_exception()};
        }
    }
    /// Returns the value or throws the exception.
    const T& get() const {
        if (failure) std::rethrow_exception(failure);
        return value;
    }
};

/// Calls work(i) for every i below `count`, and returns the outcomes in order. Runs the calls in batches of
/// `batchSize`, or of four per core if that's 0. The calls of a batch run in parallel, and the next batch
/// begins when all of them have ended.
///
/// A failure doesn't stop the other calls. If the system refuses a new thread, uses the caller's.
template<class Work>
auto runInParallel(std::size_t count, std::size_t batchSize, const Work& work) {
    using Result = Outcome<std::invoke_result_t<const Work&, std::size_t>>;
    std::vector<Result> results(count);
    constexpr std::size_t callsPerCore = 4; // calls often wait, and others can use the core meanwhile
    if (batchSize == 0) batchSize = callsPerCore * static_cast<std::size_t>(host::cores());
    std::size_t next = 0;
    while (next < count) {
        const std::size_t end = next + std::min(batchSize, count - next);
        std::vector<Task<>> tasks;
        tasks.reserve(end - next);
        for (; next < end; ++next) {
            const auto doOne = [&results, &work, i = next] {
                results[i] = Result::of([&] { return work(i); });
            };
            // The caller's thread takes the last call of the batch, and those for which the system refuses a
            // thread.
            const bool isLastOfBatch = next + 1 == end;
            bool isStarted = false;
            try {
                if (!isLastOfBatch) {
                    tasks.emplace_back(doOne);
                    isStarted = true;
                }
            } catch (const std::exception&) {
                // The system has refused the thread.
            }
            if (!isStarted) doOne();
        }
        for (const Task<>& task : tasks) task.wait();
    }
    return results;
}

} // namespace platform
