#pragma once

#include <functional>
#include <optional>

/// Whether the user wants dark windows, as the desktop tells all programs. This version of Qt doesn't ask.
namespace lavena::DarkMode {

/// Returns nothing if the desktop doesn't say. Waits at most a tenth of a second.
std::optional<bool> wanted();
/// Calls the function whenever the preference changes; `known` is the last one known.
void watch(std::optional<bool> known, std::function<void(bool)> onChange);

} // namespace lavena::DarkMode
