#pragma once

#include <memory>
#include <string>

namespace platform {

/// Keeps an idle computer from going to sleep for as long as the caller holds the result. The computer still
/// sleeps when the lid is closed. The desktop may show the reason to the user. Returns null if the desktop
/// doesn't support this, which may take seconds to find out. Throws only CancellationError.
std::shared_ptr<void> stayAwake(const std::string& application, const std::string& reason);

} // namespace platform
