#pragma once

#include <cstdint>
#include <string_view>

namespace platform {

/// Returns whether a WAV file that begins with `head` claims to be longer than `fileSize`.
bool isWavTruncated(std::string_view head, std::uint64_t fileSize);

} // namespace platform
