#pragma once

#include <compare>
#include <cstdint>
#include <string>

/// Facts about this machine and process.
namespace platform::host {

int cores();                     ///< that this process may use
int installedCores();            ///< of the whole machine
std::uint64_t physicalMemory();  ///< bytes
std::uint64_t availableMemory(); ///< bytes that programs could still take without pushing others out
std::uint64_t memoryInUse();     ///< resident bytes of this process
std::uint64_t peakMemoryInUse(); ///< highest so far
std::uint64_t memoryFootprint(); ///< bytes that only its end would free: without files that it maps
std::string processor();         ///< "AMD EPYC 7B13"; "unknown" when the system does not tell
std::string processorVendor();   ///< "AuthenticAMD"; may be empty
std::string processorFamily();   ///< "25"; may be empty
std::string architecture();      ///< "x86_64"
std::string systemName();        ///< "Debian GNU/Linux 12 (bookworm)"
std::string machineModel();      ///< the maker's model name, "" when unknown

/// The version by which features are switched on. One constant for the whole system.
struct Version {
    int major = 15, minor = 0, patch = 0;
    auto operator<=>(const Version&) const = default;
};
constexpr Version systemVersion() { return {}; }

} // namespace platform::host
