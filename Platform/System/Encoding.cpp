#include "Platform/System/Encoding.h"

#include "Platform/System/Error.h"

#include <limits>
#include <openssl/evp.h>
#include <utility>
#include <zlib.h>

namespace platform {

std::optional<std::string> fromBase64(std::string_view text) {
    // OpenSSL accepts "=" anywhere, so check that first. It also skips white space around the text, but then
    // returns fewer bytes, which is checked below.
    const std::size_t padding = text.ends_with("==") ? 2 : text.ends_with("=") ? 1 : 0;
    if (text.size() % 4 != 0 || text.find('=') < text.size() - padding) return std::nullopt;
    std::string bytes(text.size() / 4 * 3, '\0');
    const int found =
        EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                        reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
    if (std::cmp_not_equal(found, bytes.size())) return std::nullopt;
    bytes.resize(bytes.size() - padding);
    return bytes;
}

std::string deflated(std::string_view bytes, int level) {
    z_stream stream{};
    constexpr int rawWindow = -MAX_WBITS; // negative: neither header nor checksum
    // The 8 is zlib's normal memory level.
    if (deflateInit2(&stream, level, Z_DEFLATED, rawWindow, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        throw Error("The data could not be compressed.");
    std::string result;
    char buffer[16384];
    int status = Z_OK;
    while (status != Z_STREAM_END) {
        if (stream.avail_in == 0) { // zlib counts bytes in 32 bits
            auto chunk = bytes.substr(0, std::numeric_limits<uInt>::max());
            bytes.remove_prefix(chunk.size());
            stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(chunk.data()));
            stream.avail_in = static_cast<uInt>(chunk.size());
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
