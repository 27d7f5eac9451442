#pragma once

#include "Platform/Tasks/Cancellation.h"

/// Lets a program clean up when it is told to end: by Ctrl-C, a closed terminal, `kill`.
namespace platform::interruption {

/// Called once, in main, before any thread starts. The flag is set when the program is told to end; told
/// again half a second later, the program ends at once. What its parent made it ignore stays ignored.
Cancellation flag();
/// Ends the program in the way its parent expects of one that was told to end. Does nothing if it wasn't.
void finish();

} // namespace platform::interruption
