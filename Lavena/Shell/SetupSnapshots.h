#pragma once

#include "Platform/System/Path.h"

namespace platform {
class MainLoop;
}

namespace lavena {

class AppDelegate;

/// Takes pictures of what a new user sees while the loop runs, then quits. Skips those that can't be written.
void takeSetupSnapshots(AppDelegate& application, platform::MainLoop& loop, const platform::Path& folder);

} // namespace lavena
