#pragma once

#include "LavenaCore/Calls/AudioClientActivity.h"

#include <vector>

namespace lavena::AudioActivityMonitor {

/// Who uses sound now. Never fails; empty when the sound server doesn't answer, which may take it half a
/// minute to find out: any thread but a window's.
std::vector<AudioClientActivity> snapshot();

} // namespace lavena::AudioActivityMonitor
