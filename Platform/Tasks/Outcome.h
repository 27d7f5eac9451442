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

/// What came of one of several pieces of work: a value, or the failure that ended it.
template<class T>
struct Outcome {
    T value{};
    std::exception_ptr failure; ///< null: it succeeded

    /// Does the work now; never throws.
    template<class Work>
    static Outcome of(Work&& work) {
        try {
            return {work(), nullptr};
        } catch (...) {
            return {{}, std::current_exception()};
        }
    }
    const T& get() const {
        if (failure) std::rethrow_exception(failure);
        return value;
    }
};

/// Does work(i) for every i below `count`, in batches of `atOnce` (0: four a core), each after the last has
/// ended. One outcome each, in their order: a piece that fails stops no other. Where the system refuses a
/// thread, the caller's does the work.
template<class Work>
auto outcomes(std::size_t count, std::size_t atOnce, const Work& work) {
    using Result = Outcome<std::invoke_result_t<const Work&, std::size_t>>;
    std::vector<Result> results(count);
    if (atOnce == 0) atOnce = 4 * static_cast<std::size_t>(host::cores());
    for (std::size_t begin = 0; begin < count;) {
        const std::size_t end = begin + std::min(atOnce, count - begin);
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
                // It never began.
            }
            doOne();
        }
        for (const Task<>& other : others) other.wait();
    }
    return results;
}

} // namespace platform
