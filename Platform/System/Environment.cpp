#include "Platform/System/Environment.h"

#include <atomic>
#include <csignal>
#include <cstring>
#include <deque>
#include <fstream>
#include <malloc.h>
#include <mutex>
#include <unistd.h>
#include <vector>

namespace platform::environment {
namespace {

char** variables() { return std::atomic_ref(environ).load(std::memory_order_acquire); }

/// Returns the value of the entry "name=value", or a null pointer if it has another name.
const char* valueIn(const char* entry, std::string_view name) {
    if (std::strncmp(entry, name.data(), name.size()) != 0 || entry[name.size()] != '=') return nullptr;
    return entry + name.size() + 1;
}

/// All the lists of variables that `set` has ever installed, and their entries. Never freed, because other
/// threads, and libraries that call getenv, may still be reading an older list.
struct InstalledLists {
    std::mutex mutex;
    std::deque<std::string> entries;
    std::deque<std::vector<char*>> lists;
};
InstalledLists& installedLists() {
    static auto* all = new InstalledLists;
    return *all;
}

} // namespace

std::optional<std::string> get(std::string_view name) {
    char** list = variables();
    if (!list || name.empty()) return std::nullopt;
    for (; *list; ++list)
        if (const char* value = valueIn(*list, name)) return value;
    return std::nullopt;
}

std::map<std::string, std::string> all() {
    std::map<std::string, std::string> result;
    char** list = variables();
    for (; list && *list; ++list) {
        std::string_view entry = *list;
        if (auto separatorAt = entry.find('='); separatorAt != entry.npos)
            result.emplace(entry.substr(0, separatorAt), entry.substr(separatorAt + 1));
    }
    return result;
}

void set(std::string_view name, std::optional<std::string_view> value) {
    if (name.empty() || name.find_first_of(std::string_view("=\0", 2)) != name.npos) return;
    auto& installed = installedLists();
    std::lock_guard lock(installed.mutex);
    auto& newList = installed.lists.emplace_back();
    for (char** list = variables(); list && *list; ++list)
        if (!valueIn(*list, name)) newList.push_back(*list);
    if (value) {
        auto& entry = installed.entries.emplace_back(name);
        entry.append("=").append(*value);
        newList.push_back(entry.data());
    }
    newList.push_back(nullptr);
    std::atomic_ref(environ).store(newList.data(), std::memory_order_release);
}

} // namespace platform::environment

void platform::ignoreBrokenPipes() { std::signal(SIGPIPE, SIG_IGN); }

void platform::excludeMemoryFromCoreDumps() {
    std::ofstream("/proc/self/coredump_filter") << "0x10"; // only the ELF headers, see core(5)
}

void platform::enableHeapTrimming() {
    constexpr int mebibyte = 1 << 20;
    ::mallopt(M_TRIM_THRESHOLD, mebibyte);
    // Blocks from this size on don't come from the heap, but directly from the system, which is slow. The C
    // library normally raises this limit on its own, but not once M_TRIM_THRESHOLD is set. Neural networks
    // allocate megabytes for every operation, and would spend a seventh of their time on that.
    ::mallopt(M_MMAP_THRESHOLD, 32 * mebibyte);
}
