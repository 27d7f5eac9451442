#pragma once

#include <memory>
#include <string>
#include <vector>

namespace platform {
class ChildProcess;
}

namespace test {

/// Suspends this whole process for this time, as happens on a machine that is out of memory.
void pauseThisProcess(double seconds);

/// A sound server without hardware. It lives as long as this object; meanwhile this process and its children
/// use it as the user's own, so create it before anything that connects, and one at a time. It starts with
/// one output and no microphone. Throws std::runtime_error if something fails to start.
///
/// PipeWire, which most desktops use, numbers its objects in no particular order, and answers before a change
/// takes effect.
class PrivateSoundServer {
public:
    enum class Kind { pulseAudio, pipeWire };
    explicit PrivateSoundServer(Kind kind = Kind::pulseAudio);
    ~PrivateSoundServer();
    PrivateSoundServer(const PrivateSoundServer&) = delete;
    PrivateSoundServer& operator=(const PrivateSoundServer&) = delete;

    /// Another program that uses sound, in its own process. The destructor ends the process.
    class Program {
    public:
        ~Program();
        Program(const Program&) = delete;
        Program& operator=(const Program&) = delete;

        int pid() const;
        /// Returns once the program has played its samples to the end.
        void wait();

    private:
        friend class PrivateSoundServer;
        explicit Program(std::unique_ptr<platform::ChildProcess> process);
        std::unique_ptr<platform::ChildProcess> process_;
    };

    /// Starts a program that plays mono samples and then exits. `name` is the name of its executable
    /// ("zoom"). Returns once the sound has begun.
    std::unique_ptr<Program> play(const std::vector<float>& samples, double sampleRate = 16000,
                                  const std::string& name = "player");
    /// Starts a program that records the default microphone or the named source ("output.monitor": what is
    /// being played) until it is destroyed.
    std::unique_ptr<Program> record(const std::string& name, const std::string& source = "");

    /// A microphone that hears silence, apart from what `feed` receives. The destructor unplugs it.
    class Microphone {
    public:
        ~Microphone();
        Microphone(const Microphone&) = delete;
        Microphone& operator=(const Microphone&) = delete;

        /// Queues mono samples, at its own sample rate, that it will hear in real time. Returns at once.
        void feed(const std::vector<float>& samples);
        /// Returns once everything has been heard.
        void wait();

    private:
        friend class PrivateSoundServer;
        struct State;
        explicit Microphone(std::unique_ptr<State> state);
        std::unique_ptr<State> state_;
    };

    /// The first one becomes the default.
    std::unique_ptr<Microphone> plugInMicrophone(const std::string& name = "microphone",
                                                 int sampleRate = 48000, int channels = 1);

    /// Runs the server's command tool, as in control({"set-default-source", "microphone"}), and returns what
    /// it prints.
    std::string control(const std::vector<std::string>& arguments);

    /// Ends the server at once, as a crash would.
    void crash();
    /// Starts the server again after a crash, as at first: with one output and no microphone.
    void restart();
    /// Suspends the server for this time, and returns afterwards.
    void hang(double seconds);
    /// From now on refuses new connections, as for a program that the user doesn't allow to record.
    /// PulseAudio only: PipeWire has no such restriction.
    void refuseClients();
    /// Crashes the server. From then on connections are accepted, but never answered.
    void ignoreClients();

private:
    std::unique_ptr<Program> startProgram(const std::string& name, std::vector<std::string> arguments);

    struct State;
    std::unique_ptr<State> state_;
};

} // namespace test
