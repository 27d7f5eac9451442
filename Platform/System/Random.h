#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <string>

namespace platform {

void fillRandom(void* bytes, std::size_t size);

/// The operating system's random numbers, as a generator for the distributions of <random>.
struct SystemRandom {
    using result_type = std::uint64_t;
    static constexpr result_type min() { return 0; }
    static constexpr result_type max() { return std::numeric_limits<result_type>::max(); }
    result_type operator()();
};

/// A random UUID in upper case: "E621E1F8-C36C-495A-93FC-0C247A3E6E5F".
std::string uuid();

} // namespace platform
