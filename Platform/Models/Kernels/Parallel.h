#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform::network {

/// Refers to the function that `runParts` calls with the number of each part. Unlike `std::function`, it
/// doesn't copy the function object, which must outlive it.
class CallableRef {
public:
    template<typename Body>
    explicit CallableRef(const Body& body)
        : body_(&body),
          call_([](const void* object, std::int64_t part) { (*static_cast<const Body*>(object))(part); }) {}
    void operator()(std::int64_t part) const { call_(body_, part); }

private:
    const void* body_;
    void (*call_)(const void*, std::int64_t);
};

/// Calls work(part) once for every part below `parts`, and returns when all are done. The calling thread and
/// all free threads of the pool share the parts. If `work` throws, the remaining parts are skipped, and the
/// first exception reaches the caller.
///
/// `work` may call `runParts`, too. The inner call then runs all its parts on the same thread, unless the
/// outer call has only one part.
///
/// A single pool with one thread per core serves every prediction of the process, so parallel predictions
/// hardly compete for cores.
void runParts(std::int64_t parts, const CallableRef& work);

/// The number of cores that the pool uses, including the caller's. Change it only while nothing is running.
int coresInUse();
void useCores(int count);

/// While an object of this class exists, oneDNN uses no other threads for calls from this thread: the pool
/// distributes the work.
class SingleThreaded {
public:
    SingleThreaded();
    ~SingleThreaded();
    SingleThreaded(const SingleThreaded&) = delete;
    SingleThreaded& operator=(const SingleThreaded&) = delete;

private:
    int before_; ///< the number of threads that oneDNN could use before
};

/// Working memory that a thread keeps from one operation to the next.
class ThreadMemory {
public:
    /// Returns room for `count` numbers, aligned to 64 bytes. It is valid until the next call.
    float* floats(std::int64_t count);

private:
    std::size_t size_ = 0;
    std::shared_ptr<void> memory_;
};

/// The approximate number of simple operations, such as additions, that some work takes.
using Cost = std::int64_t;

/// Splits the range from 0 to `count` and calls body(first, last) for each part, on several threads if that
/// is worth it. `cost` is that of a single number in the range.
template<typename Body>
void parallelFor(std::int64_t count, Cost cost, const Body& body) {
    constexpr Cost minPartCost = 32768; // smaller parts aren't worth passing to another thread
    constexpr std::int64_t maxParts = 64;
    const std::int64_t parts = std::min({count, count * cost / minPartCost, maxParts});
    if (parts < 2) {
        if (count > 0) body(std::int64_t{0}, count);
        return;
    }
    runParts(parts,
             CallableRef([&](std::int64_t part) { body(count * part / parts, count * (part + 1) / parts); }));
}

} // namespace platform::network

/// Marks a function with a hot loop. It is compiled for several generations of processors, and the right
/// version is selected when the program starts.
#define LAVENA_VECTORIZED __attribute__((target_clones("default", "arch=x86-64-v3", "arch=x86-64-v4")))
