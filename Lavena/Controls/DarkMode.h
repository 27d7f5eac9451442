#pragma once

#include <functional>
#include <optional>

/// Whether the user wants dark windows, as his desktop tells all programs. Qt of this age doesn't ask.
namespace lavena::DarkMode {

/// Nothing where the desktop doesn't say. Waits a tenth of a second at most.
std::optional<bool> wanted();
/// Calls the function when the desktop no longer wants what was `known`.
void watch(std::optional<bool> known, std::function<void(bool)> tell);

} // namespace lavena::DarkMode
