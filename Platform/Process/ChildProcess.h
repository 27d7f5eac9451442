#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

/// The program could not be started; `what()` says why.
class LaunchError : public Error {
public:
    LaunchError(const std::string& message, int number) : Error(message), number(number) {}
    int number; ///< errno
};

struct ChildOptions {
    Path program; ///< a path; a name without "/" is not searched for
    std::vector<std::string> arguments;
    std::optional<std::map<std::string, std::string>> environment; ///< nothing: this process's own
    std::optional<Path> folder;
    enum class Pipe { none, pipe }; ///< none is /dev/null
    Pipe input = Pipe::pipe, output = Pipe::pipe, errors = Pipe::pipe;
    /// Away from the terminal; terminate() and kill() then reach what the program has started, too.
    bool ownSession = false;
};

/// A running program. No shell takes part. It inherits no descriptor but the three, and has all signals at
/// their defaults. Each pipe may be used by a thread of its own. Broken pipes are ignored from the first one
/// on, see ignoreBrokenPipes().
class ChildProcess {
public:
    /// Throws LaunchError, also when the program does not exist or is not executable.
    explicit ChildProcess(const ChildOptions& options);
    /// Kills the program if it still runs, and waits for its end.
    ~ChildProcess();
    ChildProcess(const ChildProcess&) = delete;

    int id() const;

    /// Writes all of it, waiting as long as needed. False when the program has closed its end. A cancelled
    /// task gets CancellationError.
    bool write(std::string_view data);
    void closeInput();

    /// Waits for the next bytes; 0 at the end. A cancelled task gets CancellationError.
    std::size_t readOutput(void* buffer, std::size_t size);
    std::size_t readErrors(void* buffer, std::size_t size);
    /// Ends running and later reads and writes as if the program had closed its ends: a grandchild may hold
    /// them open. What lies in the pipes can still be read. Any thread.
    void stopPipes();

    void terminate(); ///< asks it to end (SIGTERM)
    void kill();

    struct Exit {
        int code = 0; ///< 128 + signal when a signal ended it
        int signal = 0;
        bool operator==(const Exit&) const = default;
    };
    /// Any thread, any number of times. A cancelled task gets CancellationError and the program runs on; to
    /// wait for it all the same, set a CancellationScope with a flag of its own.
    Exit wait();
    std::optional<Exit> waitFor(double seconds);

private:
    void send(int signal);

    struct State;
    std::unique_ptr<State> state_;
};

struct ChildResult {
    ChildProcess::Exit exit;
    std::string output, errors;
    bool timedOut = false; ///< the time was over; the program has been killed, what it wrote so far is here
};
struct RunOptions {
    /// Over all: start, output and exit, also when a grandchild keeps a pipe open.
    std::optional<double> limitSeconds = {};
    /// How long the pipes may stay open after the program's end.
    std::optional<double> drainSeconds = {};
    /// Hears the output as it arrives, on the caller's thread, in place of `ChildResult::output`. However
    /// long it takes, it hears all. What it throws ends the program and is thrown on.
    std::function<void(std::string_view)> onOutput = {};
    std::size_t keptErrorBytes = std::size_t(-1); ///< the last ones
};
/// Runs a program in a session of its own to its end, reading while it runs. A cancelled task asks it and
/// what it has started to end, makes them end if they don't, and gets CancellationError when they have.
ChildResult run(ChildOptions options, std::string_view input, const RunOptions& limits);
inline ChildResult run(ChildOptions options, std::string_view input,
                       std::optional<double> limitSeconds = {}) {
    return run(std::move(options), input, RunOptions{.limitSeconds = limitSeconds});
}

} // namespace platform
