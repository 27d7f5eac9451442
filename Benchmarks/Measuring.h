#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

/// Runs each function several times and returns the seconds of its fastest run, as other load on the machine
/// only ever adds time. Every round runs all functions in turn, so that the load affects them alike.
template<std::size_t N>
std::array<double, N> fastestSeconds(int rounds, const std::array<std::function<void()>, N>& functions) {
    std::array<double, N> best;
    best.fill(1e9);
    for (int round = 0; round < rounds; ++round)
        for (std::size_t i = 0; i < N; ++i) {
            const auto start = std::chrono::steady_clock::now();
            functions[i]();
            const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
            best[i] = std::min(best[i], taken.count());
        }
    return best;
}

/// Reads the memory once, on as many cores as the networks use.
void readAll(const std::vector<std::uint64_t>& memory);

/// Runs a measurement in a separate process, with fresh memory and threads.
void inSeparateProcess(const std::function<void()>& measure);
