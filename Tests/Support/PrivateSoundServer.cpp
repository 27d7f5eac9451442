#include "Tests/Support/PrivateSoundServer.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Disturbance.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/PrivateSessionBus.h"
#include "Tests/Support/Server.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <csignal>
#include <fcntl.h>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace test {

namespace {

using Clock = std::chrono::steady_clock;
using platform::ChildProcess;
using platform::Path;

constexpr const char* busAddress = "DBUS_SESSION_BUS_ADDRESS";

/// A session bus, without which PipeWire's session manager won't run. Only the sound server sees it: the
/// tests keep the bus that they have.
struct HiddenBus {
    std::optional<std::string> testsAddress = platform::environment::get(busAddress);
    PrivateSessionBus bus; // changes the variable
    std::optional<std::string> address = platform::environment::get(busAddress);
    ScopedEnvironment restored{busAddress, testsAddress};
};

} // namespace

struct PrivateSoundServer::State {
    Kind kind;
    platform::TemporaryFolder folder{"sound"};
    Path socket = folder / "pulse/native"; // where PipeWire puts it
    std::optional<ScopedEnvironment> address{std::in_place, "PULSE_SERVER", "unix:" + socket.string()};
    ScopedEnvironment cookie{"PULSE_COOKIE", (folder / "cookie").string()};
    std::optional<HiddenBus> bus;
    std::vector<std::unique_ptr<ChildProcess>> processes;
    int pathCount = 0;
    int silentSocket = -1; ///< accepts connections after ignoreClients(), but never answers

    ~State() {
        // PipeWire 1.4 may crash when a microphone that reads a pipe is unplugged while a program records it.
        // That isn't the tested code's fault, so a failed test is repeated.
        for (const auto& process : processes)
            if (const auto exit = process->waitFor(0); exit && exit->signal == SIGSEGV) isDisturbed = true;
        if (silentSocket >= 0) close(silentSocket);
    }
    Path newPath() { return folder / std::to_string(++pathCount); }
    void start(std::vector<std::string> command) {
        processes.push_back(startHelper(std::move(command), folder.path()));
    }
};

PrivateSoundServer::PrivateSoundServer(Kind kind) : state_(new State{kind}) {
    platform::files::createFolder(state_->socket.parent_path());
    if (kind == Kind::pipeWire) state_->bus.emplace();
    restart();
}
PrivateSoundServer::~PrivateSoundServer() = default;

void PrivateSoundServer::restart() {
    if (state_->kind == Kind::pipeWire) {
        const ScopedEnvironment bus(busAddress, state_->bus->address);
        const Path socket = state_->folder / "pipewire-0";
        unlink(socket.c_str()); // left behind by a crash
        state_->start({"pipewire"});
        waitUntil("PipeWire", [&] { return platform::files::exists(socket); });
        state_->start({"wireplumber"});
        state_->start({"pipewire-pulse"});
        waitUntil("PipeWire's output", [&] {
            return !control({"load-module", "module-null-sink", "sink_name=output"}).empty();
        });
    } else {
        // Only these modules and no pid file, so that it also starts as root, and several times at once.
        state_->start({"pulseaudio", "-n", "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no",
                       "--log-level=error", "-L",
                       "module-native-protocol-unix auth-anonymous=1 socket=" + state_->socket.string(), "-L",
                       "module-null-sink sink_name=output norewinds=1"});
    }
    waitUntil("the private sound server", [&] { return control({"get-default-sink"}) == "output\n"; });
}

void PrivateSoundServer::crash() {
    for (const auto& process : state_->processes) process->kill();
    state_->processes.clear();
}

void PrivateSoundServer::hang(double seconds) {
    for (const auto& process : state_->processes) kill(process->id(), SIGSTOP);
    std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
    for (const auto& process : state_->processes) kill(process->id(), SIGCONT);
}

void PrivateSoundServer::refuseClients() {
    // Over TCP, the server only accepts clients that have its cookie, and this process doesn't.
    int port = 20'000 + getpid() % 20'000;
    while (control({"load-module", "module-native-protocol-tcp", "listen=127.0.0.1",
                    "port=" + std::to_string(port)})
               .empty())
        ++port; // was taken, as nothing was loaded
    state_->address.emplace("PULSE_SERVER", "tcp:127.0.0.1:" + std::to_string(port));
}

void PrivateSoundServer::ignoreClients() {
    crash();
    sockaddr_un address{.sun_family = AF_UNIX};
    state_->socket.string().copy(address.sun_path, sizeof address.sun_path - 1);
    unlink(state_->socket.c_str());
    state_->silentSocket = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (bind(state_->silentSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(state_->silentSocket, 100) != 0)
        throw std::runtime_error("Private sound server: no socket");
}

void pauseThisProcess(double seconds) {
    const bool wasDisturbed = isDisturbed;
    platform::run({.program = "/bin/sh",
                   .arguments = {"-c", "kill -STOP $1; sleep $2; kill -CONT $1", "sh",
                                 std::to_string(getpid()), std::to_string(seconds)}},
                  "");
    // The test asked for the pause, so it must not count as a disturbance. Waits until StallWatch has
    // noticed it.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    isDisturbed = wasDisturbed;
}

std::string PrivateSoundServer::control(const std::vector<std::string>& arguments) {
    return platform::run({.program = "/usr/bin/pactl", .arguments = arguments}, "", 30).output;
}

PrivateSoundServer::Program::Program(std::unique_ptr<ChildProcess> process) : process_(std::move(process)) {}
PrivateSoundServer::Program::~Program() = default;
int PrivateSoundServer::Program::pid() const { return process_->id(); }
void PrivateSoundServer::Program::wait() { process_->wait(); }

std::unique_ptr<PrivateSoundServer::Program>
PrivateSoundServer::startProgram(const std::string& name, std::vector<std::string> arguments) {
    const Path program = state_->newPath() / name;
    platform::files::createFolder(program.parent_path());
    platform::files::copy("/usr/bin/pacat", program);
    arguments.insert(arguments.begin(), {program, "--raw", "--format=float32le", "--channels=1"});
    auto process = startHelper(std::move(arguments), state_->folder.path());
    const auto processProperty = "application.process.id = \"" + std::to_string(process->id()) + '"';
    waitUntil("the first sound of " + name, [&] {
        const std::string streams = control({"list", "sink-inputs"}) + control({"list", "source-outputs"});
        const std::size_t found = streams.find(processProperty);
        // PipeWire lists a stream before it runs, and reports it as paused until then.
        return found != std::string::npos &&
               streams.compare(streams.rfind("Corked: ", found), 10, "Corked: no") == 0;
    });
    return std::unique_ptr<Program>(new Program(std::move(process)));
}

std::unique_ptr<PrivateSoundServer::Program>
PrivateSoundServer::play(const std::vector<float>& samples, double sampleRate, const std::string& name) {
    const Path sound = state_->newPath();
    platform::files::write(sound,
                           {reinterpret_cast<const char*>(samples.data()), samples.size() * sizeof(float)});
    return startProgram(name, {"--playback", "--rate=" + std::to_string(std::lround(sampleRate)), sound});
}

std::unique_ptr<PrivateSoundServer::Program> PrivateSoundServer::record(const std::string& name,
                                                                        const std::string& source) {
    std::vector<std::string> arguments{"--record"};
    if (!source.empty()) arguments.push_back("--device=" + source);
    return startProgram(name, arguments);
}

struct PrivateSoundServer::Microphone::State {
    PrivateSoundServer* server;
    std::string module;
    int pipe;
    int sampleRate;
    std::size_t channels;

    std::mutex mutex;
    std::condition_variable allHeard;
    std::vector<float> sound;
    std::size_t heard = 0;
    bool isReadOnDemand; ///< the server reads nothing while no program records
    std::jthread thread;

    /// Feeds the server in real time, as hardware does.
    void run(const std::stop_token& stop) {
        const std::size_t frames = sampleRate / 100; // for 10 ms
        std::vector<float> piece;
        int unreadBefore = 0;
        Clock::time_point lastRead;
        for (auto next = Clock::now(); !stop.stop_requested(); next += std::chrono::milliseconds(10)) {
            std::this_thread::sleep_until(next);
            if (isReadOnDemand) {
                const auto now = Clock::now();
                if (unreadBytes() < unreadBefore) lastRead = now;
                // While no program records, discards the sound, except for the last 80 ms: from an empty
                // pipe, the server wouldn't start to read.
                const int excess = unreadBytes() - static_cast<int>(8 * frames * channels * sizeof(float));
                if (now - lastRead > std::chrono::seconds(1) && excess > 0) {
                    piece.resize(excess / sizeof(float));
                    [[maybe_unused]] const auto count =
                        read(pipe, piece.data(), piece.size() * sizeof(float));
                }
            }
            piece.assign(frames * channels, 0.0f);
            {
                std::lock_guard lock(mutex);
                for (std::size_t frame = 0; frame < frames && heard < sound.size(); ++frame, ++heard) {
                    std::fill_n(piece.begin() + frame * channels, channels, sound[heard]);
                }
                if (heard == sound.size()) allHeard.notify_all();
            }
            // If the pipe is full, no program records: the sound is lost, as in a room.
            [[maybe_unused]] const auto written = write(pipe, piece.data(), piece.size() * sizeof(float));
            unreadBefore = unreadBytes();
        }
    }

    int unreadBytes() const {
        int bytes = 0;
        ioctl(pipe, FIONREAD, &bytes);
        return bytes;
    }
};

PrivateSoundServer::Microphone::Microphone(std::unique_ptr<State> state) : state_(std::move(state)) {}

PrivateSoundServer::Microphone::~Microphone() {
    state_->server->control({"unload-module", state_->module});
    state_->thread = {};
    close(state_->pipe);
}

void PrivateSoundServer::Microphone::feed(const std::vector<float>& samples) {
    std::lock_guard lock(state_->mutex);
    state_->sound.insert(state_->sound.end(), samples.begin(), samples.end());
}

void PrivateSoundServer::Microphone::wait() {
    std::unique_lock lock(state_->mutex);
    state_->allHeard.wait(lock, [&] { return state_->heard == state_->sound.size(); });
}

std::unique_ptr<PrivateSoundServer::Microphone>
PrivateSoundServer::plugInMicrophone(const std::string& name, int sampleRate, int channels) {
    auto microphone = std::make_unique<Microphone::State>();
    const Path pipe = state_->newPath();
    microphone->server = this;
    // PipeWire's default is the source with the highest priority, so later microphones get a lower one.
    microphone->module = control(
        {"load-module", "module-pipe-source", "source_name=" + name, "file=" + pipe.string(),
         "format=float32le", "rate=" + std::to_string(sampleRate), "channels=" + std::to_string(channels),
         "source_properties=priority.session=" + std::to_string(2000 - state_->pathCount)});
    while (!microphone->module.empty() && microphone->module.back() == '\n') microphone->module.pop_back();
    // Opened for reading too, so that the pipe doesn't break when the server goes away.
    microphone->pipe = open(pipe.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (microphone->module.empty() || microphone->pipe < 0)
        throw std::runtime_error("Private sound server: no microphone " + name);
    fcntl(microphone->pipe, F_SETPIPE_SZ, 1 << 20); // on a busy machine the server may not read for seconds
    microphone->sampleRate = sampleRate;
    microphone->channels = channels;
    microphone->isReadOnDemand = state_->kind == Kind::pipeWire;
    if (state_->kind == Kind::pipeWire) // PipeWire answers before the microphone is there
        waitUntil("the microphone " + name,
                  [&] { return !control({"get-default-source"}).ends_with(".monitor\n"); });
    microphone->thread =
        std::jthread([state = microphone.get()](const std::stop_token& stop) { state->run(stop); });
    return std::unique_ptr<Microphone>(new Microphone(std::move(microphone)));
}

} // namespace test
