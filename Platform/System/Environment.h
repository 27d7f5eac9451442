#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// The process environment. Threads may read it while another one changes it. Nothing else in this project
/// calls getenv.
namespace platform::environment {

std::optional<std::string> get(std::string_view name);
std::map<std::string, std::string> all();
/// nullopt removes the variable.
void set(std::string_view name, std::optional<std::string_view> value);

} // namespace platform::environment

namespace platform {

/// Call this first in a program: writing to a closed pipe then fails instead of ending the process.
void ignoreBrokenPipes();

/// Excludes this process's memory, including the stack, from core dumps: only a debugger attached at the time
/// can show where it crashed. Child processes inherit this.
void excludeMemoryFromCoreDumps();

/// Makes the heap of each thread return free memory at its top. Otherwise it may permanently keep twice as
/// much as the largest block ever freed.
void enableHeapTrimming();

} // namespace platform
