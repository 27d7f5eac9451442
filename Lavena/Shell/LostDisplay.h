#pragma once

#include <functional>

namespace lavena {

/// Calls the function on the main thread when the program has lost its display, as on some desktops at the
/// end of a session; on X11 also when the session manager has gone. Qt's event loop no longer runs then. The
/// function has to end the program, because Qt would call exit(), which destroys what tasks still use. It may
/// be called again while it runs, since each library notices the loss on its own.
void whenDisplayIsLost(std::function<void()> function);

} // namespace lavena
