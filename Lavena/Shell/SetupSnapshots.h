#pragma once

#include "Platform/System/Path.h"

namespace platform {
class MainLoop;
}

namespace lavena {

class AppDelegate;

/// Pictures of what a new user sees: takes them as the loop goes on, then quits. What can't be written is
/// left out.
void takeSetupSnapshots(AppDelegate& application, platform::MainLoop& loop, const platform::Path& folder);

} // namespace lavena
