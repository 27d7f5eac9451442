#pragma once

#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Path.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

/// Helpers for the private servers of the tests.
namespace test {

/// Starts a program that ends when this process does, even after a crash. It stores its files in `home`, and
/// gets `input` as its standard input.
std::unique_ptr<platform::ChildProcess>
startHelper(std::vector<std::string> command, const platform::Path& home, std::string_view input = "",
            platform::ChildOptions::Pipe output = platform::ChildOptions::Pipe::none);

/// Throws std::runtime_error after two minutes.
void waitUntil(const std::string& event, const std::function<bool()>& hasHappened);

} // namespace test
