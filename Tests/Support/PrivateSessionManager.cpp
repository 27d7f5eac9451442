#include "Tests/Support/PrivateSessionManager.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/Server.h"

#include <csignal>
#include <sstream>

namespace test {

struct PrivateSessionManager::State {
    /// Returns the complete lines of the file.
    std::vector<std::string> written() const {
        std::istringstream text(platform::files::readIfPresent(file).value_or(""));
        std::vector<std::string> lines;
        for (std::string line; std::getline(text, line) && !text.eof();) lines.push_back(line);
        return lines;
    }

    const platform::TemporaryFolder folder{"session"};
    const platform::Path file = folder / "notes";
    std::unique_ptr<platform::ChildProcess> process;
    std::optional<ScopedEnvironment> address;
};

PrivateSessionManager::PrivateSessionManager(Welcome welcome) : state_(std::make_unique<State>()) {
    std::vector<std::string> arguments{state_->file.string()};
    if (welcome == Welcome::nobody) arguments.push_back("nobody"); // refuses every connection
    state_->process = std::make_unique<platform::ChildProcess>(
        platform::ChildOptions{.program = LAVENA_SESSION_MANAGER, .arguments = std::move(arguments)});
    waitUntil("the private session manager", [this] { return !state_->written().empty(); });
    state_->address.emplace("SESSION_MANAGER", state_->written()[0]);
}

PrivateSessionManager::~PrivateSessionManager() { exit(); }

void PrivateSessionManager::send(const std::string& order) { state_->process->write(order + "\n"); }

std::vector<std::string> PrivateSessionManager::notes() const {
    auto lines = state_->written();
    lines.erase(lines.begin()); // the manager's address
    return lines;
}

void PrivateSessionManager::suspend() { kill(state_->process->id(), SIGSTOP); }

void PrivateSessionManager::exit() {
    kill(state_->process->id(), SIGCONT); // not later, when LeakSanitizer suspends the exiting process
    state_->process->closeInput();
    state_->process->wait();
}

} // namespace test
