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
/// objects, hold the connection's lock: std::lock_guard guard(server). Callbacks already hold it. A thread
/// may lock it several times. Internal to this folder.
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
    /// Ends all current and future waits for the server. Call this when you no longer need the connection.
    /// Thread-safe.
    void abortWaits();
    bool isAborted() const { return isAborted_; } ///< call with the lock held
    /// Calls `onChange` on the loop's thread when the server goes away, and whenever one of the given kinds
    /// of objects changes. The mask consists of bits of pa_subscription_mask_t.
    void observe(int subscriptionMask, std::function<void()> onChange);

    /// The callback that gets each object of a list.
    template<class Info>
    using ListCallback = void (*)(pa_context*, const Info*, int end, void* userdata);
    /// A function of the sound server's library that requests a list.
    template<class Info>
    using ListRequest = pa_operation* (*)(pa_context*, ListCallback<Info>, void* userdata);
    /// Passes every object of a kind to the visitor, as in each<pa_sink_info>(pa_context_get_sink_info_list,
    /// …). Passes none if the server doesn't answer. Don't call it under the lock.
    template<class Info>
    void each(ListRequest<Info> request, const std::function<void(const Info&)>& visitor) {
        std::lock_guard guard(*this);
        finish(request(
            context_,
            [](pa_context*, const Info* info, int end, void* userdata) {
                // After the last object or a failure, `end` isn't 0, and there is no info.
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
    /// Returns the microphone that another program is recording, usually for a call. If no program is
    /// recording, returns the default microphone. If several are, prefers one that also plays sound, then the
    /// one from the previous result, then one that uses the default microphone. `programInCall` keeps the
    /// program's name from one call of this function to the next.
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
    /// Returns all programs by their client index, which their streams have in the field `client`.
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
    /// The arguments are those of SoundServer::observe(). Also calls `onChange` for each new connection.
    ReconnectingSoundServer(int subscriptionMask, std::function<void()> onChange)
        : subscriptionMask_(subscriptionMask), onChange_(std::move(onChange)) {}

    /// Returns the server, reconnecting if necessary. Throws like SoundServer::connect().
    std::shared_ptr<SoundServer> connect();
    /// Like connect(), but returns null if no server answers.
    std::shared_ptr<SoundServer> get();
    /// Returns whether the server was lost in the last 10 s. Its devices and programs may still be coming
    /// back.
    bool isRecovering() const;
    /// Calls SoundServer::abortWaits() for this connection and all later ones.
    void abortWaits();

private:
    void setServer(std::shared_ptr<SoundServer> server);

    int subscriptionMask_ = 0;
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
        std::uint32_t playbackStream = PA_INVALID_INDEX;
        bool isPaused = false; ///< whether the recording begins paused
    };
    SoundStream(std::shared_ptr<SoundServer> server, const char* title, const Source& source);
    ~SoundStream();
    SoundStream(const SoundStream&) = delete;
    SoundStream& operator=(const SoundStream&) = delete;

    /// Returns PA_STREAM_CREATING, then PA_STREAM_READY, and something else once the recording has ended.
    pa_stream_state_t state() const;
    bool hasEnded() const { return !PA_STREAM_IS_GOOD(state()); }
    bool hasSamples() const;
    /// Appends the samples received, and returns the time at which they end. For a microphone, that's when
    /// the sound was recorded. For an output's monitor, it's when the sound is played, which may be in the
    /// future. The time is in clocks::steadySeconds(), and correct even if the samples arrive late. Returns
    /// nullopt unless the recording is running.
    std::optional<double> read(std::vector<float>& samples);
    void setPaused(bool paused);

private:
    const std::shared_ptr<SoundServer> server_;
    pa_sample_spec format_;
    pa_stream* stream_ = nullptr;
};

} // namespace platform
