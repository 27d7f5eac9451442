#include "Platform/Audio/WavLength.h"

#include <cstring>

namespace platform {

bool isWavTruncated(std::string_view head, std::uint64_t fileSize) {
    // A program that writes into a pipe can't know the size in advance, so it fills in a number near the
    // maximum.
    constexpr std::uint32_t unknown = 0x7FFF'0000;
    constexpr std::uint32_t tolerance = 4096; // many programs get the last bytes wrong
    std::uint32_t size = 0;
    if (!head.starts_with("RIFF") || head.size() < 8) return false;
    std::memcpy(&size, head.data() + 4, sizeof size);
    return size < unknown && size > fileSize + tolerance;
}

} // namespace platform
