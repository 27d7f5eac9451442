#include "Benchmarks/Benchmark.h"

#include <cstdio>
#include <exception>
#include <fmt/format.h>
#include <map>
#include <string>

namespace {

std::map<std::string, void (*)(), std::less<>>& groups() {
    static std::map<std::string, void (*)(), std::less<>> all;
    return all;
}

} // namespace

BenchmarkGroup::BenchmarkGroup(std::string_view name, void (*run)()) { groups().emplace(name, run); }

void report(std::string_view name, double value) {
    fmt::print("{} {:.3g}\n", name, value);
    std::fflush(stdout);
}

int main(int argc, char** argv) {
    const auto group = argc == 2 ? groups().find(std::string_view(argv[1])) : groups().end();
    if (group == groups().end()) {
        fmt::print(stderr, "usage: lavena-benchmarks GROUP, one of:");
        for (const auto& [name, run] : groups()) fmt::print(stderr, " {}", name);
        fmt::print(stderr, "\n");
        return 2;
    }
    try {
        group->second();
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
