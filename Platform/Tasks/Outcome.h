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

/// The result of one of several jobs: a value, or the exception that ended it.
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
    if (batchSize == 0) batchSize = 4 * static_cast<std::size_t>(host::cores());
    for (std::size_t begin = 0; begin < count;) {
        const std::size_t end = begin + std::min(batchSize, count - begin);
        std::vector<Task<>> others;
        others.reserve(end - begin);
        for (; begin < end; ++begin) {
            const auto doOne = [&results, &work, i = begin] {
                results[i] = Result::of([&] { return work(i); });
            };
            try {
                if (begin + 1 < end) {
                    others.emplace_back(doOne);
                    continue;
                }
            } catch (const std::exception&) {
                // The system has refused the thread.
            }
            // The last call of a batch always runs on the caller's thread.
            doOne();
        }
        for (const Task<>& task : others) task.wait();
    }
    return results;
}

} // namespace platform
