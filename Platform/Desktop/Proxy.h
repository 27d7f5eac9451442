#pragma once

#include <string>

namespace platform {

/// Returns the proxy that the desktop's settings specify for a URL, directly or by a script. The result is
/// like "http://user:password@host:port" or "socks5h://host:port". Empty if there is no proxy or it can't be
/// determined. Throws CancellationError.
std::string desktopProxy(const std::string& url);

} // namespace platform
