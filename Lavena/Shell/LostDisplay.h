#pragma once

#include <functional>

namespace lavena {

/// Calls the function on the main thread when the program loses its connection to the display server. On some
/// desktops, that happens at the end of a session. On X11, also calls it when the session manager has gone,
/// which is the program that starts and ends sessions. To stop these calls, pass an empty function.
///
/// The function must end the program. If it returned, Qt would call exit(), which destroys objects that tasks
/// still use. It can't rely on Qt's event loop, which no longer runs. It may be called again while it runs,
/// because each library notices the loss on its own.
void whenDisplayIsLost(std::function<void()> function);

} // namespace lavena
