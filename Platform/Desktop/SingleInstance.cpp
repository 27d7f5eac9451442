#include "Platform/Desktop/SingleInstance.h"

#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"

#include <fmt/format.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <linux/close_range.h>
#include <mutex>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace platform {

namespace {

constexpr int answerSeconds = 3;   ///< how long to wait for the other instance's answer
constexpr double exitSeconds = 60; ///< how long to keep asking an instance that is starting or ending
constexpr std::size_t maxActivationTokenLength = 4096; ///< any desktop's tokens are much shorter

Path runtimeFolder() {
    const Path folder = folders::runtime();
    files::createFolder(folder);
    return folder;
}

Descriptor newSocket() {
    Descriptor result(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (result.get() < 0) throw FileError("open", "socket", errno);
    return result;
}

void setTimeout(const Descriptor& connection, int seconds) {
    const timeval limit{seconds, 0};
    setsockopt(connection.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    setsockopt(connection.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
}

} // namespace

void SingleInstance::ShowRequest::confirm() { send(connection_.get(), "!", 1, MSG_NOSIGNAL | MSG_DONTWAIT); }

struct SingleInstance::State {
    explicit State(std::string_view name)
        : path(runtimeFolder() / fmt::format("{}.socket", name)),
          folder(open(path.parent_path().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {
        if (folder.get() < 0) throw FileError("open", path.parent_path(), errno);
        // The folder's path may be too long for a socket address, so use the folder's descriptor instead.
        const auto text = fmt::format("/proc/self/fd/{}/{}", folder.get(), path.filename().string());
        if (text.size() >= sizeof address.sun_path) throw FileError("use", path, ENAMETOOLONG);
        text.copy(address.sun_path, text.size());
    }

    /// Asks the other instance to show itself. Returns nullopt if nobody listens or the request is dropped:
    /// the instance that holds the lock is just starting or exiting.
    std::optional<RunningInstance> ask(std::string_view activationToken) const {
        const Descriptor connection = newSocket();
        setTimeout(connection, answerSeconds);
        if (connect(connection.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            return std::nullopt;
        ucred peer{};
        socklen_t size = sizeof peer;
        getsockopt(connection.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size);
        if (activationToken.size() < maxActivationTokenLength)
            send(connection.get(), activationToken.data(), activationToken.size(), MSG_NOSIGNAL);
        shutdown(connection.get(), SHUT_WR);
        char answer;
        const auto received = recv(connection.get(), &answer, 1, 0);
        // An instance that accepts the connection but doesn't answer in time is running, too.
        const bool isSilent = received < 0 && (errno == EAGAIN || errno == EINTR);
        if (received != 1 && !isSilent) return std::nullopt;
        return RunningInstance{peer.pid, folders::executable(std::to_string(peer.pid))};
    }

    void listen() {
        listener = newSocket();
        unlink(path.c_str()); // left by a killed instance
        if (bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
            ::listen(listener.get(), SOMAXCONN) != 0)
            throw FileError("listen on", path, errno);
        stopEvent = Descriptor(eventfd(0, EFD_CLOEXEC));
        thread = std::thread([this] { answer(); });
    }

    void answer() {
        pollfd events[] = {{stopEvent.get(), POLLIN, 0}, {listener.get(), POLLIN, 0}};
        while (true) {
            if (poll(events, 2, -1) < 0) continue;
            if (events[0].revents) return;
            Descriptor connection(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (connection.get() < 0) {
                // This process may have no file descriptor left. That can change soon, so try again.
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                continue;
            }
            setTimeout(connection, 1);
            std::string token;
            char buffer[512];
            ssize_t count;
            while ((count = recv(connection.get(), buffer, sizeof buffer, 0)) > 0 &&
                   token.size() < maxActivationTokenLength)
                token.append(buffer, std::size_t(count));
            if (count != 0) continue; // the connection has failed, or the token is too long
            auto request = std::make_shared<ShowRequest>(std::move(connection), std::move(token));
            ShowHandler show;
            {
                std::lock_guard lock(mutex);
                show = handler;
                if (!show) earlyRequests.push_back(request);
            }
            if (show) show(std::move(request));
        }
    }

    void stop() {
        if (!thread.joinable()) return;
        eventfd_write(stopEvent.get(), 1);
        thread.join();
        listener.close();
        earlyRequests.clear();
    }

    const Path path;
    const Descriptor folder;
    sockaddr_un address{AF_UNIX, {}};
    std::optional<RunningInstance> runningInstance;
    std::optional<FileLock> lock;

    Descriptor listener, stopEvent;
    std::thread thread;
    std::mutex mutex;
    ShowHandler handler;
    std::vector<std::shared_ptr<ShowRequest>> earlyRequests; ///< requests received before there was a handler
};

SingleInstance::SingleInstance(std::string_view name, std::string_view activationToken)
    : state_(std::make_unique<State>(name)) {
    struct StopWaiting {}; // thrown to stop waiting for the lock
    const Path file = Path(state_->path).replace_extension("lock");
    const double end = clocks::steadySeconds() + exitSeconds;
    try {
        // Called again and again while another instance holds the lock. Gives up as soon as that instance has
        // answered, or after a minute.
        state_->lock.emplace(file, [&] {
            state_->runningInstance = state_->ask(activationToken);
            if (!state_->runningInstance && clocks::steadySeconds() > end)
                state_->runningInstance = RunningInstance{}; // there is one, but it can't be reached
            if (state_->runningInstance) throw StopWaiting();
        });
    } catch (const StopWaiting&) {
        return;
    }
    // The sticky bit protects the file from programs that clean up old files.
    chmod(file.c_str(), S_ISVTX | S_IRUSR | S_IWUSR);
    state_->listen();
}

SingleInstance::~SingleInstance() { stopAnswering(); }

const std::optional<SingleInstance::RunningInstance>& SingleInstance::runningInstance() const {
    return state_->runningInstance;
}

void SingleInstance::setShowHandler(ShowHandler handler) {
    std::vector<std::shared_ptr<ShowRequest>> earlyRequests;
    {
        std::lock_guard lock(state_->mutex);
        state_->handler = handler;
        earlyRequests.swap(state_->earlyRequests);
    }
    for (auto& request : earlyRequests) handler(std::move(request));
}

void SingleInstance::stopAnswering() { state_->stop(); }

bool relaunch::isPossible() {
    const Path programFile = folders::executable();
    return files::isExecutable(programFile);
}

void relaunch::now(const std::vector<std::string>& arguments) {
    const std::string program = folders::executable().string();
    std::vector<char*> list{const_cast<char*>(program.c_str())};
    for (const auto& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
    list.push_back(nullptr);

    // The new instance starts like any other: no blocked signals, and only the standard streams open.
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, nullptr);
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    execv(program.c_str(), list.data());
}

} // namespace platform
