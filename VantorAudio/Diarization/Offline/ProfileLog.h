#pragma once

#include <string_view>

namespace vantor {

class AppLogger;

/// Logs how long a stage took, and prints the same message with "[Profiling]" to standard error.
void logProfile(const AppLogger& logger, std::string_view message);

} // namespace vantor
