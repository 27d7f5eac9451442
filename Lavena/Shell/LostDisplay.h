#pragma once

#include <functional>

namespace lavena {

/// Calls the function, on the main thread, when the display has gone away under the program, as some desktops
/// take it away at the end of a session. Qt ends the program as soon as it returns, and its loop no longer
/// turns.
void whenDisplayIsLost(std::function<void()> function);

} // namespace lavena
