#pragma once

#include "LavenaCore/Calls/AudioClientActivity.h"

#include <string>
#include <vector>

namespace lavena::cli {

/// Returns a line for each program that uses sound, with what call detection takes it for.
std::string describe(const std::vector<AudioClientActivity>& activities);

} // namespace lavena::cli
