#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// The process environment. Any thread may read while another changes it; nothing else in the system calls
/// getenv.
namespace platform::environment {

std::optional<std::string> get(std::string_view name);
std::map<std::string, std::string> all();
/// Nothing removes the variable.
void set(std::string_view name, std::optional<std::string_view> value);

} // namespace platform::environment

namespace platform {

/// A program calls this first: a closed pipe becomes an error of the write, not the end of the process.
void ignoreBrokenPipes();

/// What this process has in memory then stays out of the file that the system may keep of a crash, the stack
/// included: only a debugger that is there at the time shows where it was. Programs started from here inherit
/// it.
void keepMemoryOutOfCrashFiles();

/// The heap of each thread gives back what is free at its end. Otherwise it may keep twice as much as the
/// largest block that was ever freed, for good.
void keepHeapsSmall();

} // namespace platform
