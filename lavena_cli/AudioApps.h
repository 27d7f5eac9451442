#pragma once

#include "LavenaCore/Calls/AudioClientActivity.h"

#include <string>
#include <vector>

namespace lavena::cli {

/// One line for each program that uses sound, with what the call detection takes it for.
std::string describe(const std::vector<AudioClientActivity>& activities);

} // namespace lavena::cli
