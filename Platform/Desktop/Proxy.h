#pragma once

#include <string>

namespace platform {

/// Which proxy leads to an address by the desktop's settings, also where these are a script, as
/// "http://user:password@host:port" or "socks5h://host:port". Empty: none, or nobody who could tell. Throws
/// CancellationError.
std::string desktopProxy(const std::string& url);

} // namespace platform
