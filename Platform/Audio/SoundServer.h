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

/// A connection to the user's sound server, with an event loop on its own thread. While using the server's
/// objects, hold the connection's lock: std::lock_guard guard(server). Callbacks already hold it. Internal to
/// this folder.
class SoundServer {
public:
    /// Call connect() before anything else.
    SoundServer();
    /// Waits for a running callback to end. Destroy the streams first.
    ~SoundServer();
    SoundServer(const SoundServer&) = delete;
    SoundServer& operator=(const SoundServer&) = delete;

    /// Throws AudioError: captureDenied if the server rejects this program, and serverUnavailable if there is
    /// none or it doesn't answer within 10 s.
    void connect();

    void lock() { pa_threaded_mainloop_lock(loop_); }
    void unlock() { pa_threaded_mainloop_unlock(loop_); }
    pa_context* context() const { return context_; }
    /// Releases the lock until a callback has called wake().
    void wait() { pa_threaded_mainloop_wait(loop_); }
    void wake() { pa_threaded_mainloop_signal(loop_, 0); }

    bool isConnected();
    /// Ends all current and future waits for the server. Call this when it's no longer needed. Thread-safe.
    void abortWaits();
    bool isAborted() const { return isAborted_; } ///< call with the lock held
    /// Calls `onChange` on the loop's thread whenever something of these kinds (pa_subscription_mask_t)
    /// changes, and when the server goes away.
    void observe(int kinds, std::function<void()> onChange);

    /// Passes every object of a kind to the visitor, as in each<pa_sink_info>(pa_context_get_sink_info_list,
    /// …). Passes none if the server doesn't answer. Don't call it under the lock.
    template<class Info>
    void each(pa_operation* (*request)(pa_context*, void (*)(pa_context*, const Info*, int, void*), void*),
              const std::function<void(const Info&)>& visitor) {
        std::lock_guard guard(*this);
        finish(request(
            context_,
            [](pa_context*, const Info* info, int end, void* userdata) {
                if (end == 0) (*static_cast<const std::function<void(const Info&)>*>(userdata))(*info);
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
    /// Returns the server's default source. If that isn't a microphone, returns the first microphone instead.
    std::optional<Microphone> defaultMicrophone();
    /// Returns the microphone that another program is recording, usually for a call, or the default one if
    /// none is. If several programs record, prefers one that also plays sound, then the previous
    /// `programInCall`, then one that uses the default microphone. Updates `programInCall`.
    std::optional<Microphone> microphoneInCall(std::string& programInCall);
    /// Returns whether a stream is the level meter of a volume control, which doesn't count as a recording.
    static bool isLevelMeter(const pa_source_output_info& stream);

    /// What a program reports about itself when it connects.
    struct Program {
        std::optional<std::int32_t> pid; ///< for a sandboxed program, the ID inside the sandbox
        std::string executable;          ///< file name of the program
        std::string identifier;          ///< identifier of its desktop entry; most programs don't report it

        bool isThisProcess() const;
    };
    /// Returns all programs by their index, to which the field `client` of their streams refers.
    std::map<std::uint32_t, Program> programs();

    /// Waits for an operation to end and releases it. Call it under the lock, but not from callbacks.
    void finish(pa_operation* operation);

private:
    std::optional<Microphone> defaultAmong(const std::vector<Microphone>& all);

    pa_threaded_mainloop* loop_ = nullptr;
    pa_context* context_ = nullptr;
    std::function<void()> onChange_;
    bool isAborted_ = false;
};

/// A connection that is restored when the sound server restarts. Not thread-safe, except for abortWaits().
class ReconnectingSoundServer {
public:
    ReconnectingSoundServer() = default;
    /// `onChange` as in SoundServer::observe(); also called for each new connection.
    ReconnectingSoundServer(int kinds, std::function<void()> onChange)
        : kinds_(kinds), onChange_(std::move(onChange)) {}

    /// Returns the server, reconnecting if necessary. Throws like SoundServer::connect().
    std::shared_ptr<SoundServer> connect();
    /// Like connect(), but returns null if no server answers.
    std::shared_ptr<SoundServer> get();
    /// Returns whether the server was lost in the last 10 s. Its devices and programs may still be coming
    /// back.
    bool isRecovering() const;
    void abortWaits();

private:
    void setServer(std::shared_ptr<SoundServer> server);

    int kinds_ = 0;
    std::function<void()> onChange_;
    std::mutex mutex_; ///< protects server_ and isAborted_
    std::shared_ptr<SoundServer> server_;
    bool isAborted_ = false;
    std::optional<double> lostAt_;
};

/// A recording from the sound server, as interleaved 32-bit floats. Invalid samples are replaced by silence.
/// Calls the server's wake() when it begins, has new samples or ends. Takes the server's lock itself. Any
/// thread may use it, except the one that runs callbacks.
class SoundStream {
public:
    struct Source {
        std::string name;
        pa_sample_spec format{};
        pa_channel_map channels{};
        /// If the source is a monitor, records only this playback stream instead of everything that is
        /// played.
        std::uint32_t program = PA_INVALID_INDEX;
        bool isPaused = false; ///< whether it begins paused
    };
    SoundStream(std::shared_ptr<SoundServer> server, const char* title, const Source& source);
    ~SoundStream();
    SoundStream(const SoundStream&) = delete;
    SoundStream& operator=(const SoundStream&) = delete;

    /// Returns PA_STREAM_CREATING, then PA_STREAM_READY, and something else once the recording has ended.
    pa_stream_state_t state() const;
    bool hasEnded() const { return !PA_STREAM_IS_GOOD(state()); }
    bool hasSamples() const;
    /// Appends the samples received. Returns the time when the sample after them is heard: for a microphone,
    /// when it was recorded, and for an output's monitor, when it is played, which may be in the future. The
    /// time is in clocks::steadySeconds(), and correct even if the samples arrive late. Returns nullopt
    /// unless the recording is running.
    std::optional<double> read(std::vector<float>& samples);
    void setPaused(bool paused);

private:
    const std::shared_ptr<SoundServer> server_;
    pa_sample_spec format_;
    pa_stream* stream_ = nullptr;
};

} // namespace platform
