#pragma once

#include <string_view>

namespace vantor {

class AppLogger;

/// Logs how long a stage took. Also prints the message with "[Profiling]" to standard error, where it can be
/// read without the log.
void logProfile(const AppLogger& logger, std::string_view message);

} // namespace vantor
