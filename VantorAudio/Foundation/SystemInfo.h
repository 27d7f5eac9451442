#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace vantor {

class AppLogger;

/// Facts about this machine and process for the toolkit's log.
namespace SystemInfo {

/// Returns a line like "Linux Debian GNU/Linux 12 (bookworm), arch=x86_64, chip=…, cores=6/8, mem=16 GB". In
/// this example, the process may use 6 of 8 cores.
std::string summary();
/// Logs the summary the first time it is called in this process.
void logOnce(const AppLogger& logger);

/// These functions return nothing if the system doesn't provide the number.
std::optional<std::uint64_t> currentResidentMemoryBytes();
std::optional<std::uint64_t> peakResidentMemoryBytes();
/// Returns how much memory the data of this process takes up. Excludes files that are mapped into memory,
/// such as a model's weights, because the system can remove them from memory at any time.
std::optional<std::uint64_t> currentPhysicalFootprintBytes();

} // namespace SystemInfo
} // namespace vantor
