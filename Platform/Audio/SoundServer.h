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

/// A connection to the user's sound server, with an event loop on its own thread. Internal to this folder.
/// The server's objects may only be used under its lock (a std::lock_guard on the connection) and in
/// callbacks, which hold it.
class SoundServer {
public:
    /// Call connect() before anything else.
    SoundServer();
    /// Waits for a running callback to end. Destroy the streams first.
    ~SoundServer();
    SoundServer(const SoundServer&) = delete;
    SoundServer& operator=(const SoundServer&) = delete;

    /// Throws AudioError: serverUnavailable, also if the server doesn't answer within 10 s, or captureDenied
    /// if it rejects this program.
    void connect();

    void lock() { pa_threaded_mainloop_lock(loop_); }
    void unlock() { pa_threaded_mainloop_unlock(loop_); }
    pa_context* context() const { return context_; }
    /// Releases the lock until a callback has called wake().
    void wait() { pa_threaded_mainloop_wait(loop_); }
    void wake() { pa_threaded_mainloop_signal(loop_, 0); }

    bool isConnected();
    /// Aborts all current and future waits for the server, which is no longer needed. Thread-safe.
    void abortWaits();
    bool isAborted() const { return isAborted_; } ///< under the lock
    /// Calls `onChange` on the loop's thread whenever something of these kinds changes, and when the server
    /// goes away.
    void observe(int kinds, std::function<void()> onChange);

    /// Passes every object of a kind to the visitor, as in each<pa_sink_info>(pa_context_get_sink_info_list,
    /// …). Passes none if the server doesn't answer. Don't call it under the lock.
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
    /// The user's choice, or the first microphone if that isn't one (but the monitor of an output, say).
    std::optional<Microphone> defaultMicrophone();
    /// The microphone that a call uses, otherwise the default. Programs that also play sound take precedence
    /// over those that only record, then the previous `caller`, then one that uses the default microphone.
    /// Updates `caller`.
    std::optional<Microphone> callMicrophone(std::string& caller);
    /// A volume control's level meter, which doesn't count as a program that records.
    static bool isLevelMeter(const pa_source_output_info& stream);

    /// What a program reports about itself when it connects.
    struct Program {
        std::optional<std::int32_t> pid; ///< for a sandboxed program, the ID inside the sandbox
        std::string executable;          ///< without its folder
        std::string identifier;          ///< of its desktop entry; most programs don't report it

        bool isThisProcess() const;
    };
    /// Returns all programs by the client index that their streams carry.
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
    /// The same, but returns null if no server answers.
    std::shared_ptr<SoundServer> get();
    /// The server was lost a moment ago: it, its devices and the programs may still be coming back.
    bool isRecovering() const;
    void abortWaits();

private:
    void setServer(std::shared_ptr<SoundServer> server);

    int kinds_ = 0;
    std::function<void()> onChange_;
    std::mutex mutex_; ///< protects what abortWaits() uses
    std::shared_ptr<SoundServer> server_;
    bool isAborted_ = false;
    std::optional<double> lostAt_;
};

/// A recording as interleaved 32-bit floats, with invalid samples silenced. Calls wake() when it begins, has
/// new samples or ends. Takes the lock itself. Any thread may use it, except the one that runs callbacks.
class SoundStream {
public:
    struct Source {
        std::string name;
        pa_sample_spec format{};
        pa_channel_map channels{};
        std::uint32_t program = PA_INVALID_INDEX; ///< for a monitor: records only this playback stream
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
    /// Appends the samples received. Returns the time of the next sample, in clocks::steadySeconds(), which
    /// the server reports however late the samples are. Returns nullopt unless the recording is running.
    std::optional<double> read(std::vector<float>& samples);
    void setPaused(bool paused);

private:
    const std::shared_ptr<SoundServer> server_;
    pa_sample_spec format_;
    pa_stream* stream_ = nullptr;
};

} // namespace platform
