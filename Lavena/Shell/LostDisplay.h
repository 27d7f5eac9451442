#pragma once

#include <functional>

namespace lavena {

/// Calls the function, on the main thread, when the display has gone away under the program, as some desktops
/// take it away at the end of a session; under X11 also when the session's manager has. Qt's loop no longer
/// turns. The function ends the program: Qt would call exit(), which takes away what tasks still use. It may
/// be called again from within, since each library notices the loss by itself.
void whenDisplayIsLost(std::function<void()> function);

} // namespace lavena
