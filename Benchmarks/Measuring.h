#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

/// Seconds of the quickest run of each work, one after the other in every round: what else the machine does
/// only ever adds to them, and to all alike.
template<std::size_t N>
std::array<double, N> quickest(int rounds, const std::array<std::function<void()>, N>& works) {
    std::array<double, N> best;
    best.fill(1e9);
    for (int round = 0; round < rounds; ++round)
        for (std::size_t i = 0; i < N; ++i) {
            const auto start = std::chrono::steady_clock::now();
            works[i]();
            const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
            best[i] = std::min(best[i], taken.count());
        }
    return best;
}

/// Reads memory once, with as many cores as are in use.
void readAll(const std::vector<std::uint64_t>& memory);

/// Runs a measurement in a process of its own: memory and threads begin anew.
void apart(const std::function<void()>& measure);
