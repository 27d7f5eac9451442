#pragma once

#include <memory>
#include <string>
#include <vector>

namespace platform {
class ChildProcess;
}

namespace test {

/// Stops this whole process for so long, as a machine that is out of memory does.
void pauseThisProcess(double seconds);

/// A sound server without hardware that lives as long as this object. This process and its children use it as
/// the user's own while it lives, so make it before anything that connects, and one at a time. It starts with
/// one output and no microphone. Throws std::runtime_error when something refuses to start.
///
/// PipeWire, which most desktops have, numbers its objects as it likes, and answers before a change is made.
class PrivateSoundServer {
public:
    enum class Kind { pulseAudio, pipeWire };
    explicit PrivateSoundServer(Kind kind = Kind::pulseAudio);
    ~PrivateSoundServer();
    PrivateSoundServer(const PrivateSoundServer&) = delete;
    PrivateSoundServer& operator=(const PrivateSoundServer&) = delete;

    /// Another program that uses sound, as a process of its own. Destroying it ends the process.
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

    /// Plays mono samples, then ends. `name` is that of the program's executable file ("zoom"). Returns when
    /// the sound has begun.
    std::unique_ptr<Program> play(const std::vector<float>& samples, double sampleRate = 16000,
                                  const std::string& name = "player");
    /// Records the default microphone, or the named source ("output.monitor": what is being played), until
    /// destroyed.
    std::unique_ptr<Program> record(const std::string& name, const std::string& source = "");

    /// A microphone that hears silence, and what it is told to. Destroying it unplugs it.
    class Microphone {
    public:
        ~Microphone();
        Microphone(const Microphone&) = delete;
        Microphone& operator=(const Microphone&) = delete;

        /// Lets it hear mono samples at its own rate, in real time, after what it was given before. Returns
        /// at once.
        void hear(const std::vector<float>& samples);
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
    /// Starts it again after a crash, with the output that it began with.
    void restart();
    /// Lets it hang for so long.
    void hang(double seconds);
    /// From now on it lets nobody in who is not connected yet: as for a program that the user forbids to
    /// record. PulseAudio only: PipeWire has no such lock.
    void refuseEverybody();
    /// It crashes. What comes back lets everybody in and says nothing, for good.
    void answerNobody();

private:
    std::unique_ptr<Program> startProgram(const std::string& name, std::vector<std::string> arguments);

    struct State;
    std::unique_ptr<State> state_;
};

} // namespace test
