#pragma once

#include "Platform/System/Path.h"

namespace platform {
class MainLoop;
}

namespace lavena {

class AppDelegate;

/// Saves pictures of what a new user sees, the first questions and the setup, as PNG files in the folder.
/// Then quits the application. Returns at once, because all this takes some seconds. Skips pictures that
/// can't be written.
void takeSetupSnapshots(AppDelegate& application, platform::MainLoop& loop, const platform::Path& folder);

} // namespace lavena
