#pragma once

#include "Platform/Tasks/Cancellation.h"

/// Lets a program clean up when it's interrupted: by Ctrl-C, a closed terminal or `kill`.
namespace platform::interruption {

/// Begins to handle interruptions, and returns a flag that is set by the first one. A second one ends the
/// program at once, unless it comes within half a second: closing a terminal, for example, may send two
/// signals. Signals that were ignored when the program started stay ignored. Call this once in main, before
/// any thread starts.
Cancellation startHandling();
/// If the program was interrupted, ends it by the same signal, as its parent process expects. Otherwise, does
/// nothing.
void finish();

} // namespace platform::interruption
