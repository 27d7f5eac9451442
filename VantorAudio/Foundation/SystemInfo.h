#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace vantor {

class AppLogger;

/// Facts about this machine and process for the toolkit's log.
namespace SystemInfo {

/// One line: "Linux Debian GNU/Linux 12 (bookworm), arch=x86_64, chip=…, cores=8/8, mem=16 GB".
std::string summary();
/// Writes the summary the first time it is called in this process.
void logOnce(const AppLogger& logger);

/// Nothing when the system doesn't tell.
std::optional<std::uint64_t> currentResidentMemoryBytes();
std::optional<std::uint64_t> peakResidentMemoryBytes();
/// Without files that are mapped, such as a model's weights: the system can drop those.
std::optional<std::uint64_t> currentPhysicalFootprintBytes();

} // namespace SystemInfo
} // namespace vantor
