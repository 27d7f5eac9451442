#pragma once

#include <functional>
#include <optional>

/// Whether the user wants dark windows, as his desktop tells all programs. Qt of this age doesn't ask.
namespace lavena::DarkMode {

/// Nothing where the desktop doesn't say. Waits a tenth of a second at most.
std::optional<bool> wanted();
/// Calls the function whenever the program comes to the front and the desktop says what it wants by then.
void watch(std::function<void(bool)> tell);

} // namespace lavena::DarkMode
