#include "Platform/System/Host.h"

#include "Platform/System/Files.h"

#include <charconv>
#include <sched.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace platform::host {
namespace {

/// Returns the value of the first line "key <separator> value", without surrounding spaces and quotes.
std::string valueOf(std::string_view text, std::string_view key, char separator) {
    while (!text.empty()) {
        auto line = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(text.size(), line.size() + 1));
        auto separatorAt = line.find(separator);
        if (separatorAt == line.npos || !line.starts_with(key)) continue;
        const auto afterKey = line.substr(key.size(), separatorAt - key.size());
        if (afterKey.find_first_not_of(" \t") != line.npos) continue; // a longer key
        auto value = line.substr(separatorAt + 1);
        auto start = value.find_first_not_of(" \t\"'"), end = value.find_last_not_of(" \t\"'");
        return start == value.npos ? "" : std::string(value.substr(start, end - start + 1));
    }
    return "";
}

/// Reads a field such as "VmRSS: 1234 kB" and returns it in bytes.
std::uint64_t readMemoryField(const char* file, std::string_view key) {
    std::string text = valueOf(files::readIfPossible(file), key, ':');
    std::uint64_t value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value * 1024;
}

} // namespace

int cores() {
    cpu_set_t set;
    if (sched_getaffinity(0, sizeof set, &set) == 0) return CPU_COUNT(&set);
    return std::max(1, static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)));
}

int installedCores() { return std::max(cores(), static_cast<int>(sysconf(_SC_NPROCESSORS_CONF))); }

std::uint64_t physicalMemory() {
    return static_cast<std::uint64_t>(sysconf(_SC_PHYS_PAGES)) *
           static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}
std::uint64_t availableMemory() {
    std::uint64_t available = readMemoryField("/proc/meminfo", "MemAvailable");
    return available > 0 ? available : physicalMemory();
}
std::uint64_t residentMemory() { return readMemoryField("/proc/self/status", "VmRSS"); }
std::uint64_t peakResidentMemory() { return readMemoryField("/proc/self/status", "VmHWM"); }
std::uint64_t memoryFootprint() {
    return readMemoryField("/proc/self/status", "RssAnon") + readMemoryField("/proc/self/status", "VmSwap");
}

std::string processor() {
    std::string name = valueOf(files::readIfPossible("/proc/cpuinfo"), "model name", ':');
    return name.empty() ? "unknown" : name;
}
std::string processorVendor() { return valueOf(files::readIfPossible("/proc/cpuinfo"), "vendor_id", ':'); }
std::string processorFamily() { return valueOf(files::readIfPossible("/proc/cpuinfo"), "cpu family", ':'); }

std::string architecture() {
    utsname names;
    return uname(&names) == 0 ? names.machine : "";
}

std::string systemName() {
    for (const char* file : {"/etc/os-release", "/usr/lib/os-release"})
        if (auto name = valueOf(files::readIfPossible(file), "PRETTY_NAME", '='); !name.empty()) return name;
    return "Linux";
}

std::string machineModel() {
    for (const char* file : {"/sys/class/dmi/id/product_name", "/proc/device-tree/model"}) {
        std::string name = files::readIfPossible(file);
        while (!name.empty() && (name.back() == '\n' || name.back() == '\0')) name.pop_back();
        if (!name.empty()) return name;
    }
    return "";
}

} // namespace platform::host
