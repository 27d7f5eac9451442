#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// Strict: nothing for characters outside the alphabet, a wrong length or wrong padding.
std::optional<std::string> fromBase64(std::string_view text);

/// Raw DEFLATE, without zlib's header and sum.
std::string deflated(std::string_view bytes, int level = 5);

} // namespace platform
