#pragma once

#include "Platform/Tasks/Cancellation.h"

/// Lets a program clean up when it's interrupted: by Ctrl-C, a closed terminal or `kill`.
namespace platform::interruption {

/// Returns a flag that is set by an interruption. Another one, half a second later, ends the program at once.
/// Signals that its parent made it ignore stay ignored. Call this once in main, before any thread starts.
Cancellation flag();
/// Ends an interrupted program by the same signal, as its parent expects. No-op if it wasn't interrupted.
void finish();

} // namespace platform::interruption
