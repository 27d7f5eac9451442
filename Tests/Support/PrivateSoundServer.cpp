#include "Tests/Support/PrivateSoundServer.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"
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

} // namespace

struct PrivateSoundServer::State {
    platform::TemporaryFolder folder{"sound"};
    std::optional<ScopedEnvironment> address{std::in_place, "PULSE_SERVER",
                                             "unix:" + (folder / "socket").string()};
    ScopedEnvironment cookie{"PULSE_COOKIE", (folder / "cookie").string()};
    std::unique_ptr<ChildProcess> process;
    int names = 0;
    int silent = -1;

    ~State() {
        if (silent >= 0) close(silent);
    }
    Path newPath() { return folder / std::to_string(++names); }
};

PrivateSoundServer::PrivateSoundServer() : state_(std::make_unique<State>()) { restart(); }
PrivateSoundServer::~PrivateSoundServer() = default;

void PrivateSoundServer::restart() {
    // Plain modules and no pid file: this much starts for root as well, and any number of times at once.
    state_->process = startServer(
        {"pulseaudio", "-n", "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no",
         "--log-level=error", "-L",
         "module-native-protocol-unix auth-anonymous=1 socket=" + (state_->folder / "socket").string(), "-L",
         "module-null-sink sink_name=output norewinds=1"},
        state_->folder.path());
    waitUntil("the private sound server", [&] {
        return control({"list", "short", "sinks"}).find("output") != std::string::npos;
    });
}

void PrivateSoundServer::crash() {
    state_->process->kill();
    state_->process->wait();
}

void PrivateSoundServer::hang(double seconds) {
    kill(state_->process->id(), SIGSTOP);
    std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
    kill(state_->process->id(), SIGCONT);
}

void PrivateSoundServer::refuseEverybody() {
    // Over a network address the server doesn't know its own user, and this process has not its cookie.
    int port = 20'000 + getpid() % 20'000;
    while (control({"load-module", "module-native-protocol-tcp", "listen=127.0.0.1",
                    "port=" + std::to_string(port)})
               .empty())
        ++port;
    state_->address.emplace("PULSE_SERVER", "tcp:127.0.0.1:" + std::to_string(port));
}

void PrivateSoundServer::answerNobody() {
    crash();
    const Path path = state_->folder / "socket";
    sockaddr_un address{.sun_family = AF_UNIX};
    path.string().copy(address.sun_path, sizeof address.sun_path - 1);
    unlink(path.c_str());
    state_->silent = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (bind(state_->silent, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(state_->silent, 100) != 0)
        throw std::runtime_error("Private sound server: no socket");
}

void pauseThisProcess(double seconds) {
    platform::run({.program = "/bin/sh",
                   .arguments = {"-c", "kill -STOP $1; sleep $2; kill -CONT $1", "sh",
                                 std::to_string(getpid()), std::to_string(seconds)}},
                  "");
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
    auto process = startServer(std::move(arguments), state_->folder.path());
    const auto mark = "application.process.id = \"" + std::to_string(process->id()) + '"';
    waitUntil("the first sound of " + name, [&] {
        return (control({"list", "sink-inputs"}) + control({"list", "source-outputs"})).find(mark) !=
               std::string::npos;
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
    std::jthread thread;

    /// Feeds the server in real time, as hardware does.
    void run(const std::stop_token& stop) {
        const std::size_t frames = sampleRate / 100;
        std::vector<float> piece;
        for (auto next = Clock::now(); !stop.stop_requested(); next += std::chrono::milliseconds(10)) {
            std::this_thread::sleep_until(next);
            piece.assign(frames * channels, 0.0f);
            {
                std::lock_guard lock(mutex);
                for (std::size_t frame = 0; frame < frames && heard < sound.size(); ++frame, ++heard) {
                    std::fill_n(piece.begin() + frame * channels, channels, sound[heard]);
                }
                if (heard == sound.size()) allHeard.notify_all();
            }
            // A full pipe means that nobody takes the sound: it is lost, as in a room.
            [[maybe_unused]] const auto written = write(pipe, piece.data(), piece.size() * sizeof(float));
        }
    }
};

PrivateSoundServer::Microphone::Microphone(std::unique_ptr<State> state) : state_(std::move(state)) {}

PrivateSoundServer::Microphone::~Microphone() {
    state_->server->control({"unload-module", state_->module});
    state_->thread = {};
    close(state_->pipe);
}

void PrivateSoundServer::Microphone::hear(const std::vector<float>& samples) {
    std::lock_guard lock(state_->mutex);
    state_->sound.insert(state_->sound.end(), samples.begin(), samples.end());
}

void PrivateSoundServer::Microphone::wait() {
    std::unique_lock lock(state_->mutex);
    state_->allHeard.wait(lock, [&] { return state_->heard == state_->sound.size(); });
}

std::unique_ptr<PrivateSoundServer::Microphone>
PrivateSoundServer::plugInMicrophone(const std::string& name, int sampleRate, int channels) {
    auto state = std::make_unique<Microphone::State>();
    const Path pipe = state_->newPath();
    state->server = this;
    state->module = control({"load-module", "module-pipe-source", "source_name=" + name,
                             "file=" + pipe.string(), "format=float32le",
                             "rate=" + std::to_string(sampleRate), "channels=" + std::to_string(channels)});
    while (!state->module.empty() && state->module.back() == '\n') state->module.pop_back();
    // Open for both directions, so that a server that goes away breaks no pipe.
    state->pipe = open(pipe.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (state->module.empty() || state->pipe < 0)
        throw std::runtime_error("Private sound server: no microphone " + name);
    fcntl(state->pipe, F_SETPIPE_SZ, 1 << 20); // a busy machine lets the server wait for seconds
    state->sampleRate = sampleRate;
    state->channels = channels;
    state->thread =
        std::jthread([microphone = state.get()](const std::stop_token& stop) { microphone->run(stop); });
    return std::unique_ptr<Microphone>(new Microphone(std::move(state)));
}

} // namespace test
