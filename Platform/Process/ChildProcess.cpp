#include "Platform/Process/ChildProcess.h"

#include "Platform/System/Descriptor.h"
#include "Platform/System/Environment.h"
#include "Platform/Tasks/Task.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform {
namespace {

[[noreturn]] void failToStart(const Path& program, int number) {
    throw LaunchError(fmt::format("Can't start {}: {}", program.native(), strerrordesc_np(number)), number);
}

/// Our end of a pipe. Only one thread at a time may read or write, but any thread may stop it.
class PipeEnd {
public:
    void open(Descriptor pipe) {
        pipe_ = std::move(pipe);
        wakeEvent_ = Descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
        if (wakeEvent_.get() < 0) throw LaunchError("The system has run out of file descriptors.", errno);
    }
    void close() { pipe_.close(); }
    void stop() {
        stopped_ = true;
        wake();
    }

    std::size_t read(void* buffer, std::size_t size) {
        while (size > 0 && waitUntilReady(POLLIN)) {
            ssize_t got = ::read(pipe_.get(), buffer, size);
            if (got >= 0) return static_cast<std::size_t>(got);
            if (errno != EINTR && errno != EAGAIN) return 0;
        }
        return stopped_ && size > 0 ? readRest(buffer, size) : 0;
    }
    bool write(std::string_view data) {
        while (!data.empty()) {
            if (!waitUntilReady(POLLOUT)) return false;
            ssize_t bytesWritten = ::write(pipe_.get(), data.data(), data.size());
            if (bytesWritten >= 0)
                data.remove_prefix(static_cast<std::size_t>(bytesWritten));
            else if (errno != EINTR && errno != EAGAIN)
                return false;
        }
        return pipe_.get() >= 0; // even writing nothing fails if the pipe is closed
    }

private:
    /// Reads what was in the pipe when it was stopped, without waiting for processes that are still writing.
    std::size_t readRest(void* buffer, std::size_t size) {
        if (int left = 0; !rest_ && ioctl(pipe_.get(), FIONREAD, &left) == 0) rest_ = std::size_t(left);
        size = std::min(size, rest_.value_or(0));
        const ssize_t got = size > 0 ? ::read(pipe_.get(), buffer, size) : 0;
        if (got <= 0) return 0;
        *rest_ -= std::size_t(got);
        return std::size_t(got);
    }
    void wake() {
        if (wakeEvent_.get() >= 0) eventfd_write(wakeEvent_.get(), 1);
    }
    /// Waits until the pipe can be used. Returns false if it's closed or stopped.
    bool waitUntilReady(short event) {
        CancellationHandler onCancel([this] { wake(); });
        for (;;) {
            checkCancellation();
            if (pipe_.get() < 0 || stopped_) return false;
            pollfd waits[] = {{pipe_.get(), event, 0}, {wakeEvent_.get(), POLLIN, 0}};
            if (poll(waits, 2, -1) < 0) continue; // interrupted by a signal
            if (waits[1].revents) {
                eventfd_t ignored;
                eventfd_read(wakeEvent_.get(), &ignored);
            } else if (waits[0].revents) {
                return true;
            }
        }
    }

    Descriptor pipe_;
    Descriptor wakeEvent_; ///< ends a wait for the pipe
    std::atomic<bool> stopped_{false};
    std::optional<std::size_t> rest_; ///< bytes left in the pipe, once stopped
};

struct PipePair {
    Descriptor reading, writing;
};

PipePair makePipe(const Path& program) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) failToStart(program, errno);
    // The child's standard streams get the numbers 0 to 2. If this process has no such streams itself, the
    // pipe could get these numbers, and the child would overwrite it while setting up its own streams. So
    // move the pipe to higher numbers.
    for (int& end : ends) {
        if (end > STDERR_FILENO) continue;
        int moved = fcntl(end, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
        ::close(end);
        end = moved;
    }
    return {Descriptor(ends[0]), Descriptor(ends[1])};
}

/// The parameters of posix_spawn, freed by the destructor.
struct SpawnPlan {
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    SpawnPlan() {
        posix_spawn_file_actions_init(&files);
        posix_spawnattr_init(&attributes);
    }
    ~SpawnPlan() {
        posix_spawn_file_actions_destroy(&files);
        posix_spawnattr_destroy(&attributes);
    }
};

/// Makes the system keep our children's exit codes. It discards them if our parent has made us ignore
/// SIGCHLD.
void makeSystemKeepExitCodes() {
    struct sigaction action {};
    sigaction(SIGCHLD, nullptr, &action);
    if (action.sa_handler != SIG_IGN && !(action.sa_flags & SA_NOCLDWAIT)) return;
    action = {};
    action.sa_handler = SIG_DFL;
    sigaction(SIGCHLD, &action, nullptr);
}

std::vector<char*> pointersTo(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (auto& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

/// How the program ended, shared with the thread that waits for it.
struct SharedExit {
    std::mutex mutex;
    std::condition_variable changed;
    std::optional<ChildProcess::Exit> exit;
};

/// Waits for the process to end, but leaves it to the destructor of ChildProcess to reap it (fetch its exit
/// code for good). Until then, its ID stays reserved, so that no signal can hit another process by mistake.
ChildProcess::Exit waitForEnd(pid_t process) {
    siginfo_t info{};
    while (waitid(P_PID, static_cast<id_t>(process), &info, WEXITED | WNOWAIT) != 0)
        // If other code in this process has reaped it, the exit code is lost. 255 stands for a failure then.
        if (errno != EINTR) return {255, 0};
    if (info.si_code == CLD_EXITED) return {info.si_status, 0};
    return {128 + info.si_status, info.si_status};
}

} // namespace

struct ChildProcess::State {
    pid_t process = 0;
    bool ownSession = false;
    PipeEnd input, output, errors;
    std::shared_ptr<SharedExit> sharedExit = std::make_shared<SharedExit>();
};

ChildProcess::ChildProcess(const ChildOptions& options) : state_(std::make_unique<State>()) {
    std::error_code failure;
    // The path must be absolute, because the child changes its working folder before it looks for the
    // program.
    const Path program = std::filesystem::absolute(options.program, failure);
    if (options.program.empty() || failure) failToStart(options.program, ENOENT);

    makeSystemKeepExitCodes();
    SpawnPlan plan;
    PipePair pipes[3];
    const ChildOptions::Pipe kinds[] = {options.input, options.output, options.errors};
    for (int number = 0; number < 3; ++number) {
        bool isInput = number == STDIN_FILENO;
        auto& pair = pipes[number];
        if (kinds[number] == ChildOptions::Pipe::pipe) {
            pair = makePipe(program);
            // Programs that run on Node may exit before they have written what doesn't fit into the pipe, so
            // enlarge it. By default, the system allows users up to 1 MiB. If it refuses, the pipe keeps its
            // normal size.
            constexpr int pipeSize = 1 << 20;
            if (!isInput) fcntl(pair.writing.get(), F_SETPIPE_SZ, pipeSize);
            posix_spawn_file_actions_adddup2(&plan.files, (isInput ? pair.reading : pair.writing).get(),
                                             number);
        } else {
            posix_spawn_file_actions_addopen(&plan.files, number, "/dev/null", isInput ? O_RDONLY : O_WRONLY,
                                             0);
        }
    }
    posix_spawn_file_actions_addclosefrom_np(&plan.files, STDERR_FILENO + 1);
    if (options.folder) posix_spawn_file_actions_addchdir_np(&plan.files, options.folder->c_str());

    // The program starts with default signal handling and without blocked signals.
    sigset_t signals;
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&plan.attributes, &signals);
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&plan.attributes, &signals);
    const int session = options.ownSession ? POSIX_SPAWN_SETSID : 0;
    posix_spawnattr_setflags(&plan.attributes,
                             static_cast<short>(POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | session));

    std::vector<std::string> arguments{options.program.native()}, variables;
    arguments.insert(arguments.end(), options.arguments.begin(), options.arguments.end());
    for (auto& [name, value] : options.environment ? *options.environment : environment::all())
        variables.push_back(name + "=" + value);

    if (options.input == ChildOptions::Pipe::pipe) {
        ignoreBrokenPipes();
        // A write to a full pipe must not block, or it would hold up a cancelled task.
        fcntl(pipes[STDIN_FILENO].writing.get(), F_SETFL, O_NONBLOCK);
        state_->input.open(std::move(pipes[STDIN_FILENO].writing));
    }
    if (options.output == ChildOptions::Pipe::pipe)
        state_->output.open(std::move(pipes[STDOUT_FILENO].reading));
    if (options.errors == ChildOptions::Pipe::pipe)
        state_->errors.open(std::move(pipes[STDERR_FILENO].reading));

    int spawnError = posix_spawn(&state_->process, program.c_str(), &plan.files, &plan.attributes,
                                 pointersTo(arguments).data(), pointersTo(variables).data());
    if (spawnError != 0) failToStart(options.program, spawnError);
    state_->ownSession = options.ownSession;
    try {
        detail::startThread([sharedExit = state_->sharedExit, process = state_->process] {
            auto exit = waitForEnd(process);
            std::lock_guard lock(sharedExit->mutex);
            sharedExit->exit = exit;
            sharedExit->changed.notify_all();
        });
    } catch (const Error& error) {
        kill();
        waitpid(state_->process, nullptr, 0);
        throw LaunchError(error.what(), EAGAIN);
    }
}

ChildProcess::~ChildProcess() {
    std::unique_lock lock(state_->sharedExit->mutex);
    if (!state_->sharedExit->exit) kill();
    state_->sharedExit->changed.wait(lock, [&] { return state_->sharedExit->exit.has_value(); });
    waitpid(state_->process, nullptr, 0); // frees the process's ID; see waitForEnd()
}

int ChildProcess::id() const { return state_->process; }

bool ChildProcess::write(std::string_view data) { return state_->input.write(data); }
void ChildProcess::closeInput() { state_->input.close(); }
std::size_t ChildProcess::readOutput(void* buffer, std::size_t size) {
    return state_->output.read(buffer, size);
}
std::size_t ChildProcess::readErrors(void* buffer, std::size_t size) {
    return state_->errors.read(buffer, size);
}
void ChildProcess::stopPipes() {
    for (PipeEnd* end : {&state_->input, &state_->output, &state_->errors}) end->stop();
}

void ChildProcess::terminate() { send(SIGTERM); }
void ChildProcess::kill() { send(SIGKILL); }
void ChildProcess::send(int signal) {
    // A negative ID also reaches the processes that the program has started.
    ::kill(state_->ownSession ? -state_->process : state_->process, signal);
}

ChildProcess::Exit ChildProcess::wait() {
    for (;;)
        if (auto exit = waitFor(1e9)) return *exit;
}

std::optional<ChildProcess::Exit> ChildProcess::waitFor(double seconds) {
    auto sharedExit = state_->sharedExit;
    CancellationHandler wake([sharedExit] {
        std::lock_guard lock(sharedExit->mutex);
        sharedExit->changed.notify_all();
    });
    std::unique_lock lock(sharedExit->mutex);
    sharedExit->changed.wait_for(lock, std::chrono::duration<double>(std::clamp(seconds, 0.0, 1e9)),
                                 [&] { return sharedExit->exit || isCancelled(); });
    checkCancellation();
    return sharedExit->exit;
}

ChildResult run(ChildOptions options, std::string_view input, const RunOptions& runOptions) {
    constexpr int gracePeriodSeconds = 3;
    options.ownSession = true;
    // Even if the caller's task is cancelled, this function has to wait for the program to end. So from here
    // on, it waits under a cancellation flag of its own, which is never set.
    checkCancellation();
    const auto caller = Cancellation::current();
    const CancellationScope scope{Cancellation()};
    ChildProcess child(options);
    const CancellationHandler onCancel(
        [&child] {
            // This runs on the thread that cancels the caller. If that thread's own task is cancelled, too,
            // waitFor() would throw without this scope.
            const CancellationScope ownScope{Cancellation()};
            child.terminate();
            // If the program has already ended, only processes that it started can still hold the pipes open.
            if (child.waitFor(0)) child.stopPipes();
        },
        caller);

    ChildResult result;
    std::atomic<bool> timedOut = false;
    TaskGroup<> timers, transfers;
    const auto stopPipesAfter = [&child](double seconds) {
        sleepSeconds(seconds);
        child.stopPipes();
    };
    if (runOptions.limitSeconds)
        timers.add([&] {
            sleepSeconds(*runOptions.limitSeconds);
            timedOut = true;
            // If the program has already ended, kills nothing: it may have left processes behind on purpose,
            // such as the agents that a login shell starts.
            if (!child.waitFor(0)) child.kill();
            child.stopPipes();
        });
    timers.add([&] {
        // Waits for the program to end. If it's still running 3 s after the caller was cancelled, kills it.
        int secondsSinceCancellation = 0;
        while (!child.waitFor(1)) {
            if (caller.isCancelled()) ++secondsSinceCancellation;
            if (secondsSinceCancellation == gracePeriodSeconds) child.kill();
        }
        if (caller.isCancelled())
            stopPipesAfter(0);
        else if (runOptions.maxSecondsAfterEnd)
            stopPipesAfter(*runOptions.maxSecondsAfterEnd);
    });
    transfers.add([&] {
        child.write(input); // may fail, as the program need not read its input
        child.closeInput();
    });
    transfers.add([&] {
        char buffer[16384];
        while (const std::size_t size = child.readErrors(buffer, sizeof buffer)) {
            result.errors.append(buffer, size);
            if (result.errors.size() > runOptions.keptErrorBytes)
                result.errors.erase(0, result.errors.size() - runOptions.keptErrorBytes);
        }
    });
    char buffer[16384];
    while (const std::size_t size = child.readOutput(buffer, sizeof buffer))
        if (runOptions.onOutput)
            runOptions.onOutput({buffer, size});
        else
            result.output.append(buffer, size);
    result.exit = child.wait();
    transfers.results(); // waits for the tasks, and rethrows their exceptions
    result.timedOut = timedOut;
    if (caller.isCancelled()) {
        child.kill(); // ends processes that the program started and left running
        throw CancellationError();
    }
    return result;
}

} // namespace platform
