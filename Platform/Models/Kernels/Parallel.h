#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform::network {

/// Lends a function object to the pool without copying it.
class PartialWork {
public:
    template<typename Body>
    explicit PartialWork(const Body& body)
        : body_(&body),
          call_([](const void* object, std::int64_t part) { (*static_cast<const Body*>(object))(part); }) {}
    void operator()(std::int64_t part) const { call_(body_, part); }

private:
    const void* body_;
    void (*call_)(const void*, std::int64_t);
};

/// Calls work(part) once for every part from 0 to `parts`, on the calling thread and whichever threads of the
/// pool are free, and returns when all are done. One pool with a thread a core serves every prediction of the
/// process, so parallel predictions don't crowd each other out. Within `work` everything runs on its one
/// thread. What it throws reaches the caller.
void runParts(std::int64_t parts, const PartialWork& work);

/// How many cores the pool uses, the caller's included. To be set while nothing is running.
int coresInUse();
void useCores(int count);

/// Makes the calling thread's oneDNN functions run on it alone while this lives: the pool does the sharing
/// out.
class SingleThreaded {
public:
    SingleThreaded();
    ~SingleThreaded();
    SingleThreaded(const SingleThreaded&) = delete;
    SingleThreaded& operator=(const SingleThreaded&) = delete;

private:
    int before_;
};

/// Memory that a thread keeps for its own use, from one operation to the next. Aligned to 64 bytes.
class ThreadMemory {
public:
    float* floats(std::int64_t count);

private:
    std::size_t size_ = 0;
    std::shared_ptr<void> memory_;
};

/// Calls body(first, last) for parts of 0 to count, on several threads when the whole is worth it: `cost` is
/// roughly the number of simple operations for one step.
template<typename Body>
void parallelFor(std::int64_t count, std::int64_t cost, const Body& body) {
    constexpr std::int64_t worthAPart = 32768;
    constexpr std::int64_t mostParts = 64;
    const std::int64_t parts = std::min({count, count * cost / worthAPart, mostParts});
    if (parts < 2) {
        if (count > 0) body(std::int64_t{0}, count);
        return;
    }
    runParts(parts,
             PartialWork([&](std::int64_t part) { body(count * part / parts, count * (part + 1) / parts); }));
}

} // namespace platform::network

/// Before a function with a hot loop: compiled for several generations of processors, chosen when the program
/// starts.
#define LAVENA_VECTORIZED __attribute__((target_clones("default", "arch=x86-64-v3", "arch=x86-64-v4")))
