#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

namespace platform::text {

/// Returns the number of ASCII bytes at the start of the text. Reads eight at a time.
inline std::size_t asciiLength(std::string_view text) {
    std::size_t at = 0;
    for (std::uint64_t word; at + sizeof word <= text.size(); at += sizeof word) {
        std::memcpy(&word, text.data() + at, sizeof word);
        // ASCII bytes don't use the highest of their eight bits.
        if (word & 0x8080808080808080) break;
    }
    while (at < text.size() && static_cast<unsigned char>(text[at]) < 0x80) ++at;
    return at;
}

inline bool isAscii(std::string_view text) { return asciiLength(text) == text.size(); }

} // namespace platform::text
