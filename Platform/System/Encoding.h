#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// Returns nullopt for characters outside the alphabet, a wrong length or wrong padding.
std::optional<std::string> fromBase64(std::string_view text);

/// Compresses to raw DEFLATE, without zlib's header and checksum.
std::string deflated(std::string_view bytes, int level = 5);

} // namespace platform
