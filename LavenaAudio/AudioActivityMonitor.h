#pragma once

#include "LavenaCore/Calls/AudioClientActivity.h"

#include <vector>

namespace lavena::AudioActivityMonitor {

/// Who uses sound now. Never fails; empty when the sound server doesn't answer. Any thread.
std::vector<AudioClientActivity> snapshot();

} // namespace lavena::AudioActivityMonitor
