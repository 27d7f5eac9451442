#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// The environment variables of this process. Thread-safe, unlike getenv(), which this project never calls.
namespace platform::environment {

std::optional<std::string> get(std::string_view name);
std::map<std::string, std::string> all();
/// Sets the variable, or removes it if the value is nullopt.
void set(std::string_view name, std::optional<std::string_view> value);

} // namespace platform::environment

namespace platform {

/// Makes writing to a closed pipe fail instead of ending the process. Call this first in a program.
void ignoreBrokenPipes();

/// Excludes this process's memory, including the stack, from core dumps. Only a debugger attached at the time
/// can then show the call stack. Child processes inherit this.
void excludeMemoryFromCoreDumps();

/// Makes the heap of each thread return its memory to the system as soon as more than 1 MiB is free at its
/// upper end. Otherwise, the heap may permanently keep twice as much as the largest block ever freed.
void enableHeapTrimming();

} // namespace platform
