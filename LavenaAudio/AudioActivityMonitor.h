#pragma once

#include "LavenaCore/Calls/AudioClientActivity.h"

#include <set>
#include <string>
#include <vector>

/// Finds out which programs use sound, so that Lavena notices calls.
namespace lavena::AudioActivityMonitor {

/// Returns the processes that have audio streams, even paused ones. Returns none if the sound server doesn't
/// answer. Don't call it on the main loop, because it may take half a minute. Never throws. Thread-safe.
std::vector<AudioClientActivity> snapshot();

/// Returns the identifiers of the call applications that are installed on this computer, and Lavena's own if
/// it is installed, too. Reads many files. Never throws. Thread-safe.
std::set<std::string> installedApplications();

} // namespace lavena::AudioActivityMonitor
