#pragma once

#include <cstdint>
#include <string_view>

namespace platform {

/// Whether a WAV file that begins with `head` says it is longer than `fileSize`.
bool isWavCutShort(std::string_view head, std::uint64_t fileSize);

} // namespace platform
