#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace vantor {

class AppLogger;

/// Facts about this machine and process for the toolkit's log.
namespace SystemInfo {

/// Returns a line like "Linux Debian GNU/Linux 12 (bookworm), arch=x86_64, chip=…, cores=8/8, mem=16 GB".
std::string summary();
/// Logs the summary the first time it is called in this process.
void logOnce(const AppLogger& logger);

/// These return nothing if the system doesn't provide the number.
std::optional<std::uint64_t> currentResidentMemoryBytes();
std::optional<std::uint64_t> peakResidentMemoryBytes();
/// Excludes memory-mapped files, such as a model's weights, because the system can drop those.
std::optional<std::uint64_t> currentPhysicalFootprintBytes();

} // namespace SystemInfo
} // namespace vantor
