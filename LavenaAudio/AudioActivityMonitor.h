#pragma once

#include "LavenaCore/Calls/AudioClientActivity.h"

#include <set>
#include <string>
#include <vector>

namespace lavena::AudioActivityMonitor {

/// Returns the processes that use sound now; none if the sound server doesn't answer. Never throws. Any
/// thread but the main loop's: it may take half a minute.
std::vector<AudioClientActivity> snapshot();

/// Returns the identifiers of the installed call applications. Reads many files. Never throws; thread-safe.
std::set<std::string> installedApplications();

} // namespace lavena::AudioActivityMonitor
