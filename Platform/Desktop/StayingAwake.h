#pragma once

#include <memory>
#include <string>

namespace platform {

/// Keeps an idle computer from going to sleep for as long as the result is held, or until the lid is closed.
/// The user may see the reason. Returns null if the desktop can't be asked, which may take seconds to find
/// out. Throws only CancellationError.
std::shared_ptr<void> stayAwake(const std::string& application, const std::string& reason);

} // namespace platform
