#include "Platform/Audio/SoundServer.h"

#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleConverter.h"
#include "Platform/System/Date.h"
#include "Platform/System/Folders.h"

#include <algorithm>
#include <charconv>
#include <set>
#include <span>
#include <string_view>
#include <tuple>
#include <unistd.h>

namespace platform {

SoundServer::SoundServer() : loop_(pa_threaded_mainloop_new()) {
    if (!loop_) throw AudioError(AudioError::Case::serverUnavailable, "The sound server cannot be reached.");
    context_ = pa_context_new(pa_threaded_mainloop_get_api(loop_), "Lavena");
    pa_context_set_state_callback(
        context_, [](pa_context*, void* self) { static_cast<SoundServer*>(self)->wake(); }, this);
    pa_context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr);
    // If the system has no thread left, makes connect() fail at once.
    if (pa_threaded_mainloop_start(loop_) < 0) pa_context_disconnect(context_);
}

void SoundServer::connect() {
    std::lock_guard guard(*this);
    // Gives up after 10 s. The library itself would wait half a minute for a server that hangs.
    pa_time_event* const timeLimit = pa_context_rttime_new(
        context_, pa_rtclock_now() + 10'000'000,
        [](pa_mainloop_api*, pa_time_event*, const timeval*, void* self) {
            static_cast<SoundServer*>(self)->isAborted_ = true;
            static_cast<SoundServer*>(self)->wake();
        },
        this);
    while (PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)) &&
           pa_context_get_state(context_) != PA_CONTEXT_READY && !isAborted_) {
        wait();
    }
    pa_threaded_mainloop_get_api(loop_)->time_free(timeLimit);
    if (isConnected()) return;
    // Usually, it's the time limit above that has aborted the wait.
    const int reason = isAborted_ ? PA_ERR_TIMEOUT : pa_context_errno(context_);
    throw AudioError(reason == PA_ERR_ACCESS ? AudioError::Case::captureDenied
                                             : AudioError::Case::serverUnavailable,
                     std::string("The sound server cannot be reached: ") + pa_strerror(reason));
}

SoundServer::~SoundServer() {
    {
        std::lock_guard guard(*this);
        pa_context_set_state_callback(context_, nullptr, nullptr);
        pa_context_set_subscribe_callback(context_, nullptr, nullptr);
        pa_context_disconnect(context_);
        pa_context_unref(context_);
    }
    pa_threaded_mainloop_stop(loop_);
    pa_threaded_mainloop_free(loop_);
}

bool SoundServer::isConnected() {
    std::lock_guard guard(*this);
    return pa_context_get_state(context_) == PA_CONTEXT_READY;
}

void SoundServer::abortWaits() {
    std::lock_guard guard(*this);
    isAborted_ = true;
    wake();
}

void SoundServer::observe(int subscriptionMask, std::function<void()> onChange) {
    std::lock_guard guard(*this);
    onChange_ = std::move(onChange);
    pa_context_set_state_callback(
        context_,
        [](pa_context*, void* self) {
            auto& server = *static_cast<SoundServer*>(self);
            server.wake();
            server.onChange_();
        },
        this);
    pa_context_set_subscribe_callback(
        context_,
        [](pa_context*, pa_subscription_event_type_t, std::uint32_t, void* self) {
            static_cast<SoundServer*>(self)->onChange_();
        },
        this);
    finish(pa_context_subscribe(context_, static_cast<pa_subscription_mask_t>(subscriptionMask), nullptr,
                                nullptr));
}

void SoundServer::finish(pa_operation* operation) {
    if (!operation) return; // the connection is gone
    pa_operation_set_state_callback(
        operation, [](pa_operation*, void* self) { static_cast<SoundServer*>(self)->wake(); }, this);
    while (pa_operation_get_state(operation) == PA_OPERATION_RUNNING && !isAborted_) wait();
    // After an abort, the operation's callback must not run any more, as the caller is about to destroy its
    // data.
    pa_operation_cancel(operation);
    pa_operation_unref(operation);
}

std::vector<SoundServer::Microphone> SoundServer::microphones() {
    std::vector<Microphone> found;
    each<pa_source_info>(pa_context_get_source_info_list, [&](const pa_source_info& source) {
        // A monitor records what an output plays.
        if (source.monitor_of_sink != PA_INVALID_INDEX) return;
        found.push_back(
            {source.index, source.name, source.description, source.sample_spec, source.channel_map});
    });
    return found;
}

std::optional<SoundServer::Microphone> SoundServer::defaultMicrophone() {
    return defaultAmong(microphones());
}

std::optional<SoundServer::Microphone> SoundServer::defaultAmong(const std::vector<Microphone>& all) {
    if (all.empty()) return std::nullopt;
    std::string defaultName;
    {
        std::lock_guard guard(*this);
        finish(pa_context_get_server_info(
            context_,
            [](pa_context*, const pa_server_info* info, void* name) {
                if (info && info->default_source_name) {
                    *static_cast<std::string*>(name) = info->default_source_name;
                }
            },
            &defaultName));
    }
    const auto found = std::ranges::find(all, defaultName, &Microphone::name);
    return found == all.end() ? all.front() : *found;
}

std::optional<SoundServer::Microphone> SoundServer::microphoneInCall(std::string& programInCall) {
    const auto all = microphones();
    const auto defaultDevice = defaultAmong(all);
    if (!defaultDevice) return std::nullopt;
    const auto find = [&](std::uint32_t index) { return std::ranges::find(all, index, &Microphone::index); };

    // Identifies programs by name, as a program may have several connections and several processes.
    const auto clients = programs();
    std::set<std::string> playing;
    each<pa_sink_input_info>(pa_context_get_sink_input_info_list, [&](const pa_sink_input_info& stream) {
        const auto program = clients.find(stream.client);
        if (program != clients.end() && !stream.corked) playing.insert(program->second.executable);
    });

    /// Ordered by preference: running recordings are greater than paused ones, and newer than older ones.
    struct Recording {
        bool runs = false;
        std::uint32_t index = 0; ///< newer recordings have greater indices
        std::uint32_t microphone = 0;
        auto operator<=>(const Recording&) const = default;
    };
    struct Recorder {
        bool plays = false, usesDefault = false;
        /// The program may have left another recording open, of its previous microphone.
        Recording preferredRecording;
    };
    std::map<std::string, Recorder> recorders;
    each<pa_source_output_info>(
        pa_context_get_source_output_info_list, [&](const pa_source_output_info& stream) {
            const auto program = clients.find(stream.client);
            const bool isFilter = pa_proplist_contains(stream.proplist, "node.link-group");
            if (program == clients.end() || program->second.isThisProcess() || isFilter ||
                isLevelMeter(stream) || find(stream.source) == all.end())
                return;
            const std::string& name = program->second.executable;
            const bool plays = playing.contains(name);
            // A paused recording only counts if its program plays sound. It's then a call whose user is
            // muted.
            if (stream.corked && !plays) return;
            Recorder& recorder = recorders[name];
            recorder.plays = plays;
            recorder.usesDefault |= stream.source == defaultDevice->index;
            recorder.preferredRecording =
                std::max(recorder.preferredRecording, {!stream.corked, stream.index, stream.source});
        });
    // Chooses the program by these criteria, the most important one first.
    const auto call = std::ranges::max_element(recorders, {}, [&](const auto& each) {
        const auto& [name, recorder] = each;
        return std::tuple(recorder.plays, name == programInCall, recorder.usesDefault,
                          recorder.preferredRecording);
    });
    if (call == recorders.end()) return defaultDevice;
    programInCall = call->first;
    return *find(call->second.preferredRecording.microphone);
}

bool SoundServer::isLevelMeter(const pa_source_output_info& stream) {
    // PulseAudio marks level meters by the resampling method, PipeWire by the property.
    return std::string_view(stream.resample_method ? stream.resample_method : "") == "peaks" ||
           pa_proplist_contains(stream.proplist, "resample.peaks");
}

std::map<std::uint32_t, SoundServer::Program> SoundServer::programs() {
    std::map<std::uint32_t, Program> found;
    each<pa_client_info>(pa_context_get_client_info_list, [&](const pa_client_info& client) {
        const auto property = [&](const char* name) -> std::string {
            const char* value = pa_proplist_gets(client.proplist, name);
            return value ? value : "";
        };
        const auto executable = property(PA_PROP_APPLICATION_PROCESS_BINARY);
        // If an update has replaced the program's file, the system appends " (deleted)" to the name.
        Program program{
            {}, executable.substr(0, executable.find(" (deleted)")), property(PA_PROP_APPLICATION_ID)};
        const auto number = property(PA_PROP_APPLICATION_PROCESS_ID);
        std::int32_t pid = 0;
        std::from_chars(number.data(), number.data() + number.size(), pid);
        if (pid > 0) program.pid = pid;
        found.emplace(client.index, std::move(program));
    });
    return found;
}

bool SoundServer::Program::isThisProcess() const {
    // The process ID alone isn't enough: in each sandbox, IDs start from 1, so other programs may report the
    // same.
    return pid == getpid() && executable == folders::executable().filename();
}

std::shared_ptr<SoundServer> ReconnectingSoundServer::connect() {
    if (server_ && server_->isConnected()) return server_;
    if (server_) lostAt_ = clocks::steadySeconds();
    setServer(std::make_shared<SoundServer>()); // before it connects, so that abortWaits() reaches it
    try {
        server_->connect();
    } catch (const AudioError&) {
        setServer(nullptr);
        throw;
    }
    if (onChange_) {
        server_->observe(subscriptionMask_, onChange_);
        onChange_();
    }
    return server_;
}

void ReconnectingSoundServer::setServer(std::shared_ptr<SoundServer> server) {
    std::lock_guard lock(mutex_);
    if (server && isAborted_) server->abortWaits();
    server_.swap(server); // destroys the old one after releasing the lock
}

std::shared_ptr<SoundServer> ReconnectingSoundServer::get() {
    try {
        return connect();
    } catch (const AudioError&) {
        return nullptr;
    }
}

bool ReconnectingSoundServer::isRecovering() const {
    constexpr double recoverySeconds = 10; // devices and programs may take some seconds to come back
    return lostAt_ && clocks::steadySeconds() - *lostAt_ < recoverySeconds;
}

void ReconnectingSoundServer::abortWaits() {
    std::lock_guard lock(mutex_);
    isAborted_ = true;
    if (server_) server_->abortWaits();
}

SoundStream::SoundStream(std::shared_ptr<SoundServer> server, const char* title, const Source& source)
    : server_(std::move(server)), format_{PA_SAMPLE_FLOAT32NE, source.format.rate, source.channels.channels} {
    std::lock_guard guard(*server_);
    pa_proplist* const properties = pa_proplist_new();
    if (source.playbackStream != PA_INVALID_INDEX) {
        // Marks the stream as the recording of an output. Otherwise, programs that add effects to the
        // recordings of all microphones would add them to this one, too.
        pa_proplist_sets(properties, "stream.capture.sink", "true");
        // Otherwise, PipeWire 0.3 corrupts its memory when a recorded program moves to another output: the
        // next recordings are silent, and eventually it crashes.
        pa_proplist_sets(properties, "node.passive", "true");
    }
    stream_ = pa_stream_new_with_proplist(server_->context(), title, &format_, &source.channels, properties);
    pa_proplist_free(properties);
    if (!stream_) return;
    const auto wake = [](pa_stream*, void* to) { static_cast<SoundServer*>(to)->wake(); };
    pa_stream_set_state_callback(stream_, wake, server_.get());
    pa_stream_set_read_callback(
        stream_, [](pa_stream*, std::size_t, void* to) { static_cast<SoundServer*>(to)->wake(); },
        server_.get());
    if (source.playbackStream != PA_INVALID_INDEX)
        pa_stream_set_monitor_stream(stream_, source.playbackStream);
    // Asks for pieces of 50 ms. A maximum length of -1 lets the server choose.
    pa_buffer_attr buffers{};
    buffers.maxlength = static_cast<std::uint32_t>(-1);
    buffers.fragsize = static_cast<std::uint32_t>(pa_usec_to_bytes(50'000, &format_));
    // If the source goes away, the server must not switch to another one, such as the monitor of an output
    // instead of a microphone.
    const auto flags = PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE | PA_STREAM_NO_REMIX_CHANNELS |
                       (source.isPaused ? PA_STREAM_START_CORKED : PA_STREAM_NOFLAGS);
    pa_stream_connect_record(stream_, source.name.c_str(), &buffers, static_cast<pa_stream_flags_t>(flags));
}

SoundStream::~SoundStream() {
    std::lock_guard guard(*server_);
    if (!stream_) return;
    pa_stream_set_state_callback(stream_, nullptr, nullptr);
    pa_stream_set_read_callback(stream_, nullptr, nullptr);
    pa_stream_disconnect(stream_);
    pa_stream_unref(stream_);
}

pa_stream_state_t SoundStream::state() const {
    std::lock_guard guard(*server_);
    return stream_ ? pa_stream_get_state(stream_) : PA_STREAM_FAILED;
}

bool SoundStream::hasSamples() const {
    std::lock_guard guard(*server_);
    const std::size_t bytes = state() == PA_STREAM_READY ? pa_stream_readable_size(stream_) : 0;
    // pa_stream_readable_size() returns -1 on failure.
    return bytes > 0 && bytes != static_cast<std::size_t>(-1);
}

std::optional<double> SoundStream::read(std::vector<float>& samples) {
    std::lock_guard guard(*server_);
    if (state() != PA_STREAM_READY) return std::nullopt;
    const double requestedAt = clocks::steadySeconds();
    server_->finish(pa_stream_update_timing_info(stream_, nullptr, nullptr));
    const pa_timing_info* timing = pa_stream_get_timing_info(stream_);
    if (state() != PA_STREAM_READY || !timing) return std::nullopt;

    const std::size_t start = samples.size();
    const void* data = nullptr;
    std::size_t bytes = 0;
    while (pa_stream_peek(stream_, &data, &bytes) >= 0 && bytes > 0) {
        const auto count = bytes / sizeof(float);
        if (const auto* values = static_cast<const float*>(data)) {
            samples.insert(samples.end(), values, values + count);
        } else {
            samples.insert(samples.end(), count, 0.0f); // a gap in the recording
        }
        pa_stream_drop(stream_);
    }
    replaceInvalidSamples(std::span(samples).subspan(start));

    // Converts the time of the server's report to clocks::steadySeconds(). The report has the time of the
    // wall clock, which may have been adjusted since. So `measuredAt` is clamped to the time that has passed
    // since the request.
    timeval now{};
    pa_gettimeofday(&now);
    const auto seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) * 1e-6;
    };
    const double present = clocks::steadySeconds();
    const double measuredAt =
        std::clamp(present - (seconds(now) - seconds(timing->timestamp)), requestedAt, present);
    // The delay of a microphone is positive: its sound was recorded a moment ago. That of an output's monitor
    // is usually negative, as the sound is still to be played. Samples that haven't been read yet count as
    // well.
    const auto delay = static_cast<double>(timing->source_usec) - static_cast<double>(timing->sink_usec);
    const auto unread = static_cast<double>(timing->write_index - timing->read_index);
    return measuredAt - delay * 1e-6 - unread / static_cast<double>(pa_bytes_per_second(&format_));
}

void SoundStream::setPaused(bool paused) {
    std::lock_guard guard(*server_);
    if (state() == PA_STREAM_READY) server_->finish(pa_stream_cork(stream_, paused, nullptr, nullptr));
}

} // namespace platform
