#pragma once

#include "Platform/Tasks/Cancellation.h"

/// Lets a program clean up when it's interrupted: by Ctrl-C, a closed terminal or `kill`.
namespace platform::interruption {

/// Returns a flag that is set when the program is interrupted. A second interruption, more than half a second
/// later, ends the program at once. Signals that were ignored when the program started stay ignored. Call
/// this once in main, before any thread starts.
Cancellation startHandling();
/// If the program was interrupted, ends it by the same signal, as its parent process expects. Otherwise, does
/// nothing.
void finish();

} // namespace platform::interruption
