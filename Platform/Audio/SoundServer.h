#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <pulse/pulseaudio.h>
#include <string>
#include <utility>
#include <vector>

namespace platform {

/// One connection to the user's sound server, with its loop on a thread of its own; for the sources of this
/// folder. The server's objects are touched under its lock (a std::lock_guard on the connection) and from
/// callbacks, which hold it.
class SoundServer {
public:
    /// Call connect() before anything else.
    SoundServer();
    /// Returns after a running callback has ended. Streams go first.
    ~SoundServer();
    SoundServer(const SoundServer&) = delete;
    SoundServer& operator=(const SoundServer&) = delete;

    /// Throws AudioError: serverUnavailable, also when the server doesn't answer within 10 s, or
    /// captureDenied when it lets this program not in.
    void connect();

    void lock() { pa_threaded_mainloop_lock(loop_); }
    void unlock() { pa_threaded_mainloop_unlock(loop_); }
    pa_context* context() const { return context_; }
    /// Lets the lock go until a callback has called wake().
    void wait() { pa_threaded_mainloop_wait(loop_); }
    void wake() { pa_threaded_mainloop_signal(loop_, 0); }

    bool isConnected();
    /// Ends every wait for the server, now and later: nobody needs it any more. Any thread.
    void giveUp();
    bool isGivenUp() const { return isGivenUp_; } ///< under the lock
    /// Calls `onChange` on the loop's thread whenever something of these kinds changes, and when the server
    /// goes away.
    void observe(int kinds, std::function<void()> onChange);

    /// Shows every object of a kind, as in each<pa_sink_info>(pa_context_get_sink_info_list, …). Shows none
    /// when the server doesn't answer. Not under the lock.
    template<class Info>
    void each(pa_operation* (*request)(pa_context*, void (*)(pa_context*, const Info*, int, void*), void*),
              const std::function<void(const Info&)>& visitor) {
        std::lock_guard guard(*this);
        finish(request(
            context_,
            [](pa_context*, const Info* info, int end, void* show) {
                if (end == 0) (*static_cast<const std::function<void(const Info&)>*>(show))(*info);
            },
            const_cast<std::function<void(const Info&)>*>(&visitor)));
    }

    struct Microphone {
        std::uint32_t index = PA_INVALID_INDEX;
        std::string name, description;
        pa_sample_spec format{};
        pa_channel_map channels{};
    };
    std::vector<Microphone> microphones();
    /// The user's choice; when that is none (the sound of an output, say), the first microphone there is.
    std::optional<Microphone> defaultMicrophone();
    /// The one that a call uses, else the default. A call is a program that plays, too, before one that only
    /// listens. Among equals it is the `caller` of the last time, then one at the default microphone; the new
    /// caller takes its place.
    std::optional<Microphone> callMicrophone(std::string& caller);
    /// A volume control's level meter: no program that hears what is said.
    static bool isMeter(const pa_source_output_info& stream);

    /// What a program tells about itself when it connects.
    struct Program {
        std::optional<std::int32_t> pid; ///< inside a sandbox, the sandbox's number
        std::string executable;          ///< the file's name
        std::string identifier;          ///< of its desktop entry; most programs don't tell

        bool isThisProcess() const;
    };
    /// By the client number that streams carry.
    std::map<std::uint32_t, Program> programs();

    /// Waits for an operation's end and lets go of it. Under the lock, not from callbacks.
    void finish(pa_operation* operation);

private:
    std::optional<Microphone> defaultAmong(const std::vector<Microphone>& all);

    pa_threaded_mainloop* loop_ = nullptr;
    pa_context* context_ = nullptr;
    std::function<void()> onChange_;
    bool isGivenUp_ = false;
};

/// A connection that comes back when the sound server is started again. One thread at a time, but for
/// giveUp().
class LastingSoundServer {
public:
    LastingSoundServer() = default;
    /// `onChange` as in SoundServer::observe(); also called for each new connection.
    LastingSoundServer(int kinds, std::function<void()> onChange)
        : kinds_(kinds), onChange_(std::move(onChange)) {}

    /// The server, connected anew if need be. Throws as SoundServer::connect().
    std::shared_ptr<SoundServer> connect();
    /// The same; nothing while no server answers.
    std::shared_ptr<SoundServer> get();
    /// The server went away a moment ago: it, its devices and the programs may still be coming back.
    bool isRecovering() const;
    void giveUp();

private:
    void hold(std::shared_ptr<SoundServer> server);

    int kinds_ = 0;
    std::function<void()> onChange_;
    std::mutex mutex_; ///< for what giveUp() needs
    std::shared_ptr<SoundServer> server_;
    bool isGivenUp_ = false;
    std::optional<double> lostAt_;
};

/// A running recording, as 32-bit floats, channels interleaved, what is no sound in them silenced. It calls
/// wake() when it begins, has new samples or ends. Any thread that doesn't run callbacks; it takes the lock
/// itself.
class SoundStream {
public:
    struct Source {
        std::string name;
        pa_sample_spec format{};
        pa_channel_map channels{};
        std::uint32_t program = PA_INVALID_INDEX; ///< of a monitor: only this playback stream
        bool isPaused = false;                    ///< from the start
    };
    SoundStream(std::shared_ptr<SoundServer> server, const char* title, const Source& source);
    ~SoundStream();
    SoundStream(const SoundStream&) = delete;
    SoundStream& operator=(const SoundStream&) = delete;

    /// PA_STREAM_CREATING, then PA_STREAM_READY, then something else once it has ended.
    pa_stream_state_t state() const;
    bool hasEnded() const { return !PA_STREAM_IS_GOOD(state()); }
    bool hasSamples() const;
    /// Appends what has come. Returns when the next sample is to be heard, in clocks::steadySeconds(): the
    /// server tells, however late the samples are. Nothing unless the recording runs.
    std::optional<double> read(std::vector<float>& samples);
    void setPaused(bool paused);

private:
    const std::shared_ptr<SoundServer> server_;
    pa_sample_spec format_;
    pa_stream* stream_ = nullptr;
};

} // namespace platform
