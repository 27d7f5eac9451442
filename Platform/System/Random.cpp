#include "Platform/System/Random.h"

#include <array>
#include <cerrno>
#include <cstdlib>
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
    bytes[6] = (bytes[6] & 0x0f) | 0x40; // version 4: random
    bytes[8] = (bytes[8] & 0x3f) | 0x80;
    std::string text;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
        text += "0123456789ABCDEF"[bytes[i] >> 4];
        text += "0123456789ABCDEF"[bytes[i] & 15];
    }
    return text;
}

} // namespace platform
