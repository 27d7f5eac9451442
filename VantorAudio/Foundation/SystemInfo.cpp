#include "VantorAudio/Foundation/SystemInfo.h"

#include "Platform/System/Host.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <cmath>
#include <mutex>

namespace vantor::SystemInfo {

namespace host = platform::host;

namespace {

/// Returns nothing for 0, which means that the system doesn't provide the number.
std::optional<std::uint64_t> unlessZero(std::uint64_t bytes) {
    return bytes > 0 ? std::optional(bytes) : std::nullopt;
}

} // namespace

std::string summary() {
    const double gigabytes = std::round(double(host::physicalMemory()) / (1 << 30) * 100) / 100;
    return fmt::format("Linux {}, arch={}, chip={}, cores={}/{}, mem={} GB", host::systemName(),
                       host::architecture(), host::processor(), host::cores(), host::installedCores(),
                       gigabytes);
}

void logOnce(const AppLogger& logger) {
    static std::once_flag logged;
    std::call_once(logged, [&] { logger.info("Host environment: " + summary()); });
}

std::optional<std::uint64_t> currentResidentMemoryBytes() { return unlessZero(host::residentMemory()); }
std::optional<std::uint64_t> peakResidentMemoryBytes() { return unlessZero(host::peakResidentMemory()); }
std::optional<std::uint64_t> currentPhysicalFootprintBytes() { return unlessZero(host::memoryFootprint()); }

} // namespace vantor::SystemInfo
