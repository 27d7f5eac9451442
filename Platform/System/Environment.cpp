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

/// Everything that `set` has ever installed. Never freed, because other threads, and libraries that call
/// getenv, may still be reading an older list.
struct Lists {
    std::mutex mutex;
    std::deque<std::string> entries;
    std::deque<std::vector<char*>> lists;
};
Lists& lists() {
    static Lists* all = new Lists;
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
    auto& kept = lists();
    std::lock_guard lock(kept.mutex);
    auto& next = kept.lists.emplace_back();
    for (char** list = variables(); list && *list; ++list)
        if (!valueIn(*list, name)) next.push_back(*list);
    if (value) {
        auto& entry = kept.entries.emplace_back(name);
        entry.append("=").append(*value);
        next.push_back(entry.data());
    }
    next.push_back(nullptr);
    std::atomic_ref(environ).store(next.data(), std::memory_order_release);
}

} // namespace platform::environment

void platform::ignoreBrokenPipes() { std::signal(SIGPIPE, SIG_IGN); }

void platform::excludeMemoryFromCoreDumps() {
    std::ofstream("/proc/self/coredump_filter") << "0x10"; // only the ELF headers, see core(5)
}

void platform::enableHeapTrimming() {
    ::mallopt(M_TRIM_THRESHOLD, 1 << 20);
    // Takes blocks of less than 32 MiB from the heap, and larger ones directly from the system. The C library
    // normally raises this limit on its own, but not once the other one is set. Neural networks allocate
    // megabytes for every operation. If these came from the system, the networks would spend a seventh of
    // their time on it.
    ::mallopt(M_MMAP_THRESHOLD, 32 << 20);
}
