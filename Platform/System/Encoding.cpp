#include "Platform/System/Encoding.h"

#include "Platform/System/Error.h"

#include <cstdint>
#include <limits>
#include <zlib.h>

namespace platform {
namespace {

int valueOf(char digit) {
    if (digit >= 'A' && digit <= 'Z') return digit - 'A';
    if (digit >= 'a' && digit <= 'z') return digit - 'a' + 26;
    if (digit >= '0' && digit <= '9') return digit - '0' + 52;
    return digit == '+' ? 62 : digit == '/' ? 63 : -1;
}

} // namespace

std::optional<std::string> fromBase64(std::string_view text) {
    if (text.size() % 4 != 0) return std::nullopt;
    std::size_t padding = text.ends_with("==") ? 2 : text.ends_with("=") ? 1 : 0;
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3);
    std::uint32_t bits = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        int value = i < text.size() - padding ? valueOf(text[i]) : 0;
        if (value < 0) return std::nullopt;
        bits = bits << 6 | static_cast<std::uint32_t>(value);
        if (i % 4 == 3)
            for (int shift = 16; shift >= 0; shift -= 8) bytes += static_cast<char>(bits >> shift & 255);
    }
    bytes.resize(bytes.size() - padding);
    return bytes;
}

std::string deflated(std::string_view bytes, int level) {
    z_stream stream{};
    constexpr int rawWindow = -MAX_WBITS; // negative: neither header nor sum
    if (deflateInit2(&stream, level, Z_DEFLATED, rawWindow, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        throw Error("The data could not be compressed.");
    std::string result;
    char buffer[16384];
    int status = Z_OK;
    while (status != Z_STREAM_END) {
        if (stream.avail_in == 0) { // its counter has 32 bits only
            auto part = bytes.substr(0, std::numeric_limits<uInt>::max());
            bytes.remove_prefix(part.size());
            stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(part.data()));
            stream.avail_in = static_cast<uInt>(part.size());
        }
        stream.next_out = reinterpret_cast<Bytef*>(buffer);
        stream.avail_out = sizeof buffer;
        status = deflate(&stream, bytes.empty() ? Z_FINISH : Z_NO_FLUSH);
        result.append(buffer, sizeof buffer - stream.avail_out);
    }
    deflateEnd(&stream);
    return result;
}

} // namespace platform
