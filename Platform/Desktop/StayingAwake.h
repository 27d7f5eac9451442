#pragma once

#include <memory>
#include <string>

namespace platform {

/// Most computers fall asleep when nobody has touched them for a while. As long as somebody holds the result,
/// this one stays awake until its lid is closed. The reason is for its user. Null where the desktop can't be
/// asked, which may take seconds to find out. Never fails but by CancellationError.
std::shared_ptr<void> stayAwake(const std::string& application, const std::string& reason);

} // namespace platform
