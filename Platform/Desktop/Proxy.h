#pragma once

#include <string>

namespace platform {

/// Returns the proxy for a URL according to the desktop's settings, which may be a script:
/// "http://user:password@host:port" or "socks5h://host:port". Empty if there is none or it can't be
/// determined. Throws CancellationError.
std::string desktopProxy(const std::string& url);

} // namespace platform
