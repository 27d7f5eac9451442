#pragma once

#include <algorithm>
#include <cstdint>

namespace platform::network {

/// Calls body(first, last) for parts of 0 to count, on several threads when the whole is worth it: `cost` is
/// roughly the number of simple operations for one step. The threads are the ones that oneDNN uses. `body`
/// must not throw.
template<typename Body>
void parallelFor(std::int64_t count, std::int64_t cost, const Body& body) {
    constexpr std::int64_t worthAThread = 32768;
    constexpr std::int64_t mostParts = 64;
    const std::int64_t parts = std::min({count, count * cost / worthAThread, mostParts});
    if (parts < 2) {
        if (count > 0) body(std::int64_t{0}, count);
        return;
    }
#pragma omp parallel for schedule(static)
    for (std::int64_t part = 0; part < parts; ++part) body(count * part / parts, count * (part + 1) / parts);
}

} // namespace platform::network

/// Before a function with a hot loop: compiled for several generations of processors, chosen when the program
/// starts.
#define LAVENA_VECTORIZED __attribute__((target_clones("default", "arch=x86-64-v3", "arch=x86-64-v4")))
