#include "Platform/Audio/WavLength.h"

#include <cstring>

namespace platform {

bool isWavTruncated(std::string_view head, std::uint64_t fileSize) {
    // A program that writes into a pipe can't know the size in advance. So it fills in a placeholder near the
    // maximum of a signed or unsigned integer.
    constexpr std::uint32_t minPlaceholder = 0x7FFF'0000;
    constexpr std::uint32_t tolerance = 4096; // many programs state a size that is slightly wrong
    std::uint32_t statedSize = 0;
    if (!head.starts_with("RIFF") || head.size() < 8) return false;
    std::memcpy(&statedSize, head.data() + 4, sizeof statedSize);
    return statedSize < minPlaceholder && statedSize > fileSize + tolerance;
}

} // namespace platform
