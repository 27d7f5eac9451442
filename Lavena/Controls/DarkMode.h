#pragma once

#include <functional>
#include <optional>

/// Finds out from the desktop whether the user wants dark windows. Qt 6.4, the version of Debian 12, doesn't
/// do that.
namespace lavena::DarkMode {

/// Returns whether the user wants dark windows, or nothing if the desktop doesn't say. Waits at most a tenth
/// of a second for its answer.
std::optional<bool> wanted();
/// Calls `onChange` whenever the preference changes. `preference` is what wanted() has returned.
void watch(std::optional<bool> preference, std::function<void(bool wantsDark)> onChange);

} // namespace lavena::DarkMode
