#pragma once

#include "LavenaCore/Calls/AudioClientActivity.h"

#include <set>
#include <string>
#include <vector>

namespace lavena::AudioActivityMonitor {

/// Who uses sound now. Never fails; empty when the sound server doesn't answer, which may take it half a
/// minute to find out: any thread but a window's.
std::vector<AudioClientActivity> snapshot();

/// Identifiers of the call applications that are installed here. Reads many files. Never fails; any thread.
std::set<std::string> installedApplications();

} // namespace lavena::AudioActivityMonitor
