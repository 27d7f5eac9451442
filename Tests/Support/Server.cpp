#include "Tests/Support/Server.h"

#include "Platform/System/Date.h"
#include "Platform/System/Environment.h"

#include <chrono>
#include <stdexcept>
#include <thread>

namespace test {

std::unique_ptr<platform::ChildProcess> startHelper(std::vector<std::string> command,
                                                    const platform::Path& home, std::string_view input,
                                                    platform::ChildOptions::Pipe output) {
    command.insert(command.begin(), {"--pdeathsig", "KILL", "--"});
    auto environment = platform::environment::all();
    for (const auto* folder : {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "XDG_DATA_HOME"})
        environment[folder] = home;
    using Pipe = platform::ChildOptions::Pipe;
    auto process = std::make_unique<platform::ChildProcess>(
        platform::ChildOptions{.program = "/usr/bin/setpriv",
                               .arguments = std::move(command),
                               .environment = std::move(environment),
                               .input = input.empty() ? Pipe::none : Pipe::pipe,
                               .output = output,
                               .errors = Pipe::none});
    if (!input.empty()) {
        process->write(input);
        process->closeInput();
    }
    return process;
}

void waitUntil(const std::string& event, const std::function<bool()>& hasHappened) {
    const double end = platform::clocks::steadySeconds() + 120;
    while (!hasHappened()) {
        if (platform::clocks::steadySeconds() > end) throw std::runtime_error("Waited in vain for " + event);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
}

} // namespace test
