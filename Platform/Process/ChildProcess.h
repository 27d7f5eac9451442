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

/// Thrown if a program can't be started. `what()` says why.
class LaunchError : public Error {
public:
    LaunchError(const std::string& message, int number) : Error(message), number(number) {}
    int number; ///< the errno of the failed call
};

/// The program to start, and how to start it.
struct ChildOptions {
    Path program; ///< a path, as PATH isn't searched
    std::vector<std::string> arguments;
    std::optional<std::map<std::string, std::string>> environment; ///< by default, this process's own
    std::optional<Path> folder;     ///< the working folder; by default, this process's own
    enum class Pipe { none, pipe }; ///< `none` means /dev/null
    Pipe input = Pipe::pipe, output = Pipe::pipe, errors = Pipe::pipe;
    /// Detaches the program from the terminal. terminate() and kill() then usually also reach the processes
    /// that it has started.
    bool ownSession = false;
};

/// A program that runs as a child of this process, started without a shell. It begins with default signal
/// handling, and only the three standard streams are open. Each pipe may be used by a different thread.
///
/// The first child with an input pipe makes this process ignore broken pipes from then on; see
/// ignoreBrokenPipes().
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
    /// Ends current and later reads and writes as if the program had closed its pipes. Use this if another
    /// process, started by the program, may keep them open. Data already in the pipes can still be read.
    /// Thread-safe.
    void stopPipes();

    void terminate(); ///< asks the program to end (SIGTERM)
    void kill();

    struct Exit {
        int code = 0;   ///< 128 + signal when a signal ended it
        int signal = 0; ///< the signal that ended it, or 0
        bool operator==(const Exit&) const = default;
    };
    /// Waits for the program to end. Thread-safe; may be called repeatedly. If the task is cancelled, throws
    /// CancellationError and leaves the program running. To wait even then, first create a CancellationScope
    /// with a new Cancellation, which replaces that of the task.
    Exit wait();
    /// Like wait(), but returns nullopt if the program is still running after this time.
    std::optional<Exit> waitFor(double seconds);

private:
    void send(int signal);

    struct State;
    std::unique_ptr<State> state_;
};

/// How a program ended, and what it wrote.
struct ChildResult {
    ChildProcess::Exit exit;
    std::string output, errors;
    bool timedOut = false; ///< whether the limit was exceeded; the output may be cut off then
};
struct RunOptions {
    /// The limit for the whole run, after which the program is killed. It also applies if another process,
    /// started by the program, keeps a pipe open.
    std::optional<double> limitSeconds = {};
    /// How long the pipes may stay open after the program's end, because a process that it has started still
    /// uses them. No limit by default.
    std::optional<double> maxSecondsAfterEnd = {};
    /// Receives the output as it arrives, on the caller's thread, instead of `ChildResult::output`. However
    /// slow it is, it gets all of the output. If it throws, the program is killed and the exception rethrown.
    std::function<void(std::string_view)> onOutput = {};
    std::size_t keptErrorBytes = std::size_t(-1); ///< if `errors` gets longer, only its end is kept
};
/// Runs a program in its own session to its end, reading its output. Throws LaunchError. If the task is
/// cancelled, asks the program and the processes it has started to end, kills them if they don't, and then
/// throws CancellationError.
ChildResult run(ChildOptions options, std::string_view input, const RunOptions& runOptions);
inline ChildResult run(ChildOptions options, std::string_view input,
                       std::optional<double> limitSeconds = {}) {
    return run(std::move(options), input, RunOptions{.limitSeconds = limitSeconds});
}

} // namespace platform
