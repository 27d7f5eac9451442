#include "Benchmarks/Measuring.h"

#include "Platform/Models/Kernels/Parallel.h"

#include <atomic>
#include <cstdio>
#include <fmt/format.h>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>

void readAll(const std::vector<std::uint64_t>& memory) {
    std::atomic<std::uint64_t> all = 0;
    platform::network::parallelFor(static_cast<std::int64_t>(memory.size()), 1,
                                   [&](std::int64_t first, std::int64_t last) {
                                       std::uint64_t sums[8] = {};
                                       for (; first + 8 <= last; first += 8)
                                           for (int i = 0; i < 8; ++i)
                                               sums[i] += memory[static_cast<std::size_t>(first + i)];
                                       for (const std::uint64_t sum : sums) all += sum;
                                   });
}

void inSeparateProcess(const std::function<void()>& measure) {
    const pid_t child = fork();
    if (child < 0) throw std::runtime_error("can't start a process");
    if (child == 0) {
        try {
            measure();
            _exit(0);
        } catch (const std::exception& error) {
            fmt::print(stderr, "{}\n", error.what());
            _exit(1);
        }
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (status != 0) throw std::runtime_error("a measurement failed");
}
