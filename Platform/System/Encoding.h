#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// Decodes base64. Returns nullopt if the text has invalid characters, a wrong length or wrong padding.
std::optional<std::string> fromBase64(std::string_view text);

/// Compresses to raw DEFLATE, without zlib's header and checksum. `level` is from 0 (none) to 9 (smallest).
std::string deflated(std::string_view bytes, int level = 5);

} // namespace platform
