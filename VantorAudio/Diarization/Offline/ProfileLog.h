#pragma once

#include <string_view>

namespace vantor {

class AppLogger;

/// Logs how long a stage took, and writes the same as one "[Profiling]" line to standard error.
void logProfile(const AppLogger& logger, std::string_view message);

} // namespace vantor
