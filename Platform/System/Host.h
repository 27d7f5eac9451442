#pragma once

#include <compare>
#include <cstdint>
#include <string>

/// Facts about this machine and process.
namespace platform::host {

int cores();                     ///< that this process may use
int installedCores();            ///< of the whole machine
std::uint64_t physicalMemory();  ///< bytes
std::uint64_t availableMemory(); ///< bytes that programs could still allocate without displacing others
std::uint64_t memoryInUse();     ///< resident bytes of this process
std::uint64_t peakMemoryInUse(); ///< highest so far
std::uint64_t memoryFootprint(); ///< bytes that only its end would free: excludes mapped files
std::string processor();         ///< "AMD EPYC 7B13"; "unknown" if it can't be determined
std::string processorVendor();   ///< "AuthenticAMD"; may be empty
std::string processorFamily();   ///< "25"; may be empty
std::string architecture();      ///< "x86_64"
std::string systemName();        ///< "Debian GNU/Linux 12 (bookworm)"
std::string machineModel();      ///< the manufacturer's model name; empty if unknown

/// The version that determines which features are enabled. The same for the whole project.
struct Version {
    int major = 15, minor = 0, patch = 0;
    auto operator<=>(const Version&) const = default;
};
constexpr Version systemVersion() { return {}; }

} // namespace platform::host
