#include "Platform/System/Random.h"

#include <array>
#include <cerrno>
#include <cstdlib>
#include <fmt/ranges.h>
#include <sys/random.h>

namespace platform {

void fillRandom(void* bytes, std::size_t size) {
    auto* next = static_cast<char*>(bytes);
    while (size > 0) {
        ssize_t got = getrandom(next, size, 0);
        if (got < 0) {
            if (errno == EINTR) continue;
            std::abort(); // no caller could go on safely with bytes that are not random
        }
        next += got;
        size -= static_cast<std::size_t>(got);
    }
}

SystemRandom::result_type SystemRandom::operator()() {
    result_type value;
    fillRandom(&value, sizeof value);
    return value;
}

std::string uuid() {
    std::array<unsigned char, 16> bytes;
    fillRandom(bytes.data(), bytes.size());
    // Marks the UUID as one of version 4, which is random, in the usual variant.
    bytes[6] = (bytes[6] & 0x0f) | 0x40;
    bytes[8] = (bytes[8] & 0x3f) | 0x80;
    std::string text = fmt::format("{:02X}", fmt::join(bytes, ""));
    for (const std::size_t group : {8, 13, 18, 23}) text.insert(group, 1, '-');
    return text;
}

} // namespace platform
