#pragma once

#include "LavenaCore/Calls/AudioClientActivity.h"

#include <string>
#include <vector>

namespace lavena::cli {

/// Returns a line for each program that uses sound, with the application to which call detection assigns it.
std::string describe(const std::vector<AudioClientActivity>& activities);

} // namespace lavena::cli
