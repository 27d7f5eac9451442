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
    Path program; ///< a path; PATH isn't searched
    std::vector<std::string> arguments;
    std::optional<std::map<std::string, std::string>> environment; ///< nullopt: this process's own
    std::optional<Path> folder;
    enum class Pipe { none, pipe }; ///< none: /dev/null
    Pipe input = Pipe::pipe, output = Pipe::pipe, errors = Pipe::pipe;
    /// Detached from the terminal. terminate() and kill() then also reach the processes it has started.
    bool ownSession = false;
};

/// A running program, started without a shell. It inherits no descriptors except the three standard ones, and
/// has default signal handling. Each pipe may be used by a different thread. The first input pipe makes this
/// process ignore broken pipes; see ignoreBrokenPipes().
class ChildProcess {
public:
    /// Throws LaunchError, also if the program doesn't exist or isn't executable.
    explicit ChildProcess(const ChildOptions& options);
    /// Kills the program if it's still running, and waits for it to end.
    ~ChildProcess();
    ChildProcess(const ChildProcess&) = delete;

    int id() const;

    /// Writes all the data, waiting as long as necessary. Returns false if the program has closed its end.
    /// Throws CancellationError if the task is cancelled.
    bool write(std::string_view data);
    void closeInput();

    /// Waits for the next bytes; returns 0 at the end. Throws CancellationError if the task is cancelled.
    std::size_t readOutput(void* buffer, std::size_t size);
    std::size_t readErrors(void* buffer, std::size_t size);
    /// Ends current and later reads and writes as if the program had closed its ends: a grandchild may keep
    /// them open. Data already in the pipes can still be read. Thread-safe.
    void stopPipes();

    void terminate(); ///< asks it to end (SIGTERM)
    void kill();

    struct Exit {
        int code = 0; ///< 128 + signal when a signal ended it
        int signal = 0;
        bool operator==(const Exit&) const = default;
    };
    /// Thread-safe; may be called repeatedly. If the task is cancelled, throws CancellationError and leaves
    /// the program running. To wait regardless, set a CancellationScope with its own flag.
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
    bool timedOut = false; ///< the program exceeded the limit and was killed; its output so far is here
};
struct RunOptions {
    /// For everything: start, output and exit, even if a grandchild keeps a pipe open.
    std::optional<double> limitSeconds = {};
    /// How long the pipes may stay open after the program's end.
    std::optional<double> drainSeconds = {};
    /// Receives the output as it arrives, on the caller's thread, instead of `ChildResult::output`. It gets
    /// all of the output, however slow it is. If it throws, the program is killed and the exception rethrown.
    std::function<void(std::string_view)> onOutput = {};
    std::size_t keptErrorBytes = std::size_t(-1); ///< keeps only the last ones
};
/// Runs a program in its own session to its end, reading its output. If the task is cancelled, asks it and
/// the processes it has started to end, kills them if they don't, and then throws CancellationError.
ChildResult run(ChildOptions options, std::string_view input, const RunOptions& runOptions);
inline ChildResult run(ChildOptions options, std::string_view input,
                       std::optional<double> limitSeconds = {}) {
    return run(std::move(options), input, RunOptions{.limitSeconds = limitSeconds});
}

} // namespace platform
