#pragma once

#include <compare>
#include <cstdint>
#include <string>

/// Facts about this machine and process.
namespace platform::host {

int cores();                        ///< logical processor cores that this process may use
int installedCores();               ///< logical processor cores of the whole machine
std::uint64_t physicalMemory();     ///< bytes of memory in the machine
std::uint64_t availableMemory();    ///< bytes that programs could still allocate without displacing others
std::uint64_t residentMemory();     ///< bytes of this process in the memory, with mapped files
std::uint64_t peakResidentMemory(); ///< the highest value of residentMemory() so far
std::uint64_t memoryFootprint();    ///< bytes of this process's data, even if swapped out; no mapped files
std::string processor();            ///< "AMD EPYC 7B13"; "unknown" if it can't be determined
std::string processorVendor();      ///< "AuthenticAMD"; may be empty
std::string processorFamily();      ///< "25"; may be empty
std::string architecture();         ///< "x86_64"
std::string systemName();           ///< "Debian GNU/Linux 12 (bookworm)"
std::string machineModel();         ///< the manufacturer's model name; empty if unknown

/// A version of macOS. Some updates and models require a certain one. Linux counts as macOS 15, which is
/// recent enough for the models.
struct Version {
    int major = 15, minor = 0, patch = 0;
    auto operator<=>(const Version&) const = default;
};
constexpr Version systemVersion() { return {}; }

} // namespace platform::host
