#include "VantorAudio/Diarization/Offline/ProfileLog.h"

#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace vantor {

void logProfile(const AppLogger& logger, std::string_view message) {
    logger.debug(message);
    const std::string line = fmt::format("[Profiling] {}\n", message);
    if (::write(STDERR_FILENO, line.data(), line.size()) < 0)
        logger.warning(fmt::format("Failed to write profiling log: {}", std::strerror(errno)));
}

} // namespace vantor
