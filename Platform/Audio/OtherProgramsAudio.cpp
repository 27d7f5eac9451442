#include "Platform/Audio/OtherProgramsAudio.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/PlayedChannels.h"
#include "Platform/Audio/SampleConverter.h"
#include "Platform/Audio/SoundServer.h"
#include "Platform/Audio/SoundTrack.h"
#include "Platform/System/Date.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

namespace platform {

namespace {

constexpr std::size_t bufferFrames = 1600;
constexpr double bufferSeconds = bufferFrames / SoundTrack::sampleRate;
/// The mix ends this many seconds before the present, so that the sound of all programs has time to arrive.
/// The sound server sends it in pieces of about 50 ms.
constexpr double mixDelay = 0.2;

/// The server applies a change of a program's volume to the recorded samples within this time.
constexpr double volumeChangeSeconds = 0.2;

/// One playback stream of another program.
struct Playback {
    SoundStream::Source source;
    pa_channel_map outputChannels{}; ///< all channels of the output it plays on
    /// Whether samples must arrive all the time. If none arrive for a second, the recording has stalled.
    bool mustDeliverSamples = false;
    float gain = 1; ///< the factor that undoes the program's volume setting
};

/// The recording of one playback stream, on its way into the mix.
class StreamRecording {
public:
    /// Records a stream for the mix, which has already been delivered up to the time `mixedUntil`.
    StreamRecording(std::shared_ptr<SoundServer> server, const Playback& playback, double mixedUntil)
        : stream_(std::move(server), "Other programs", playback.source),
          rate_(playback.source.format.rate),
          channels_(playback.source.channels.channels),
          outputChannels_(playback.outputChannels),
          gain_(playback.gain),
          nextGain_(playback.gain),
          track_(mixedUntil) {}

    bool hasEnded() const { return stream_.hasEnded(); }
    bool isFinished() const { return hasEnded() && track_.isEmpty(); }
    /// Returns whether the recording has to be replaced, given the stream's current state. On PipeWire, a
    /// recording stalls, without ending, when its program moves to an output with different channels: from a
    /// headset to the loudspeakers, for example.
    bool isStalled(const Playback& now) const {
        const bool hasMoved = !pa_channel_map_equal(&now.outputChannels, &outputChannels_);
        // After a move to another output and back, only the missing samples show that it has stalled.
        return hasMoved || (now.mustDeliverSamples && isIdle());
    }
    /// Returns whether no samples have arrived for a second.
    bool isIdle() const { return clocks::steadySeconds() - idleSince_ > 1; }
    /// Call this while the program is paused, so that the recording doesn't count as stalled afterwards.
    void restartIdleTime() { idleSince_ = clocks::steadySeconds(); }

    /// Changes the gain. The next samples may have been recorded before the change, so the lower gain applies
    /// at first: better too quiet for a moment than a hundred times too loud.
    void setGain(float gain) {
        if (gain == nextGain_) return;
        gain_ = std::min(gain_, gain);
        nextGain_ = gain;
        gainChangedAt_ = clocks::steadySeconds();
    }

    /// Fetches the samples that have arrived.
    void receive() {
        recorded_.clear();
        recordedUntil_ = stream_.read(recorded_);
        if (!recorded_.empty()) restartIdleTime();
    }

    /// Converts the received samples for the mix and adds them to this recording's track.
    void addToTrack() {
        if (!recordedUntil_) return;
        std::vector<float> mono(recorded_.size() / channels_), converted;
        for (std::size_t i = 0; i < mono.size() * channels_; ++i) mono[i / channels_] += recorded_[i];
        for (float& sample : mono) sample *= gain_ / static_cast<float>(channels_);
        // From now on, samples are recorded at the program's new volume, so they need the new gain.
        if (*recordedUntil_ > gainChangedAt_ + volumeChangeSeconds) gain_ = nextGain_;
        converter_.convert(mono, rate_, converted);
        track_.add(converted, *recordedUntil_);
    }
    /// Returns the time up to which the track is complete. If the recording isn't running, returns infinity,
    /// so that the mix doesn't wait for it.
    double completeUntil() const {
        return recordedUntil_ ? track_.completeUntil() : std::numeric_limits<double>::infinity();
    }

    void mixInto(std::span<float> mix) { track_.mixInto(mix); }

private:
    SoundStream stream_;
    SampleConverter converter_{SoundTrack::sampleRate};
    double rate_;
    std::size_t channels_;
    pa_channel_map outputChannels_;
    float gain_, nextGain_;
    double gainChangedAt_ = 0;                   ///< when the change was noticed
    double idleSince_ = clocks::steadySeconds(); ///< when the last samples arrived
    std::vector<float> recorded_;                ///< interleaved samples, as the server sent them
    std::optional<double> recordedUntil_; ///< when `recorded_` ends; nullopt unless the recording is running
    SoundTrack track_;
};

struct Output {
    SoundStream::Source source; ///< the output's monitor, which records everything that is played there
    /// The volume at which a program's samples are recorded unchanged; the server scales down those of
    /// quieter programs. It's normally 100 %. With flat volumes, an option of PulseAudio, the output gets the
    /// volume of its loudest program, and that program's samples are the unchanged ones.
    pa_volume_t fullScale = PA_VOLUME_NORM;
    bool hasFlatVolumes = false;
    bool isPipeWire = false; ///< or else PulseAudio
};

/// Returns the outputs by index.
std::map<std::uint32_t, Output> outputsOf(SoundServer& server) {
    std::map<std::uint32_t, Output> outputs;
    server.each<pa_sink_info>(pa_context_get_sink_info_list, [&](const pa_sink_info& sink) {
        const bool hasFlatVolumes = (sink.flags & PA_SINK_FLAT_VOLUME) != 0;
        const bool isPipeWire = std::string_view(sink.driver ? sink.driver : "") == "PipeWire";
        // With flat volumes, playbacks() raises `fullScale` from 0 to the volume of the loudest program.
        outputs[sink.index] = {.source = {sink.monitor_source_name, sink.sample_spec, sink.channel_map},
                               .fullScale = hasFlatVolumes ? PA_VOLUME_MUTED : PA_VOLUME_NORM,
                               .hasFlatVolumes = hasFlatVolumes,
                               .isPipeWire = isPipeWire};
    });
    return outputs;
}

/// Returns what the other programs are playing, by the index of the playback stream.
std::map<std::uint32_t, Playback> playbacks(SoundServer& server, std::map<std::uint32_t, Output> outputs) {
    const auto programs = server.programs();

    // Collects all streams first, as each gain depends on the loudest program.
    struct Stream {
        std::uint32_t index;
        const Output& output;
        pa_channel_map channels;
        pa_volume_t volume;
        bool isPaused;
    };
    std::vector<Stream> streams;
    server.each<pa_sink_input_info>(
        pa_context_get_sink_input_info_list, [&](const pa_sink_input_info& stream) {
            const auto output = outputs.find(stream.sink);
            const auto program = programs.find(stream.client);
            if (output == outputs.end()) return;
            const pa_volume_t volume = pa_cvolume_max(&stream.volume);
            pa_volume_t& fullScale = output->second.fullScale;
            if (output->second.hasFlatVolumes) fullScale = std::max(fullScale, volume);
            // A stream that belongs to no program, or to a filter such as an equaliser, repeats what a
            // program plays into it. Recording both would double the sound.
            const bool repeats =
                program == programs.end() || pa_proplist_contains(stream.proplist, "node.link-group");
            if (repeats || program->second.isThisProcess()) return;
            streams.push_back({stream.index, output->second, stream.channel_map, volume, stream.corked != 0});
        });

    std::map<std::uint32_t, Playback> found;
    for (const auto& [index, output, channels, volume, isPaused] : streams) {
        Playback& playback = found[index];
        playback.source = output.source;
        playback.outputChannels = output.source.channels;
        // Only PipeWire's recordings can stall. Those of paused programs get no samples anyway.
        playback.mustDeliverSamples = output.isPipeWire && !isPaused;
        playback.source.channels = playedChannels(channels, output.source.channels);
        playback.source.playbackStream = index;
        const double loudness = pa_sw_volume_to_linear(volume);
        // Amplifies at most 100-fold, which is 40 dB. A muted stream has no loudness, and is silent anyway.
        if (loudness > 0)
            playback.gain =
                static_cast<float>(std::min(pa_sw_volume_to_linear(output.fullScale) / loudness, 100.0));
    }
    return found;
}

} // namespace

struct OtherProgramsAudio::Capture {
    Capture(BufferHandler bufferHandler, ErrorHandler errorHandler)
        : onBuffer(std::move(bufferHandler)),
          onError(std::move(errorHandler)),
          connection(PA_SUBSCRIPTION_MASK_SINK_INPUT | PA_SUBSCRIPTION_MASK_SINK,
                     [this] { changed = true; }) {
        connection.connect();
        thread = std::jthread([this](const std::stop_token& stop) { run(stop); });
    }

    ~Capture() {
        thread.request_stop();
        connection.abortWaits();
    }

    void run(const std::stop_token& stop) {
        AVAudioPCMBuffer mix(AVAudioFormat::standard(SoundTrack::sampleRate, 1), bufferFrames);
        mix.setFrameLength(bufferFrames);
        while (waitForMoreSound(stop)) {
            const auto server = connection.get();
            if (!server && !connection.isRecovering()) {
                onError(
                    AudioError(AudioError::Case::serverLost, "The connection to the sound server was lost."));
                return;
            }
            // If the server doesn't answer, receive() waits, and the sound of that time arrives later.
            for (auto& [index, recording] : recordings) recording.receive();
            // An idle recording may have stalled, so updateRecordings() looks at it once a second.
            const bool isAnyIdle =
                std::ranges::any_of(recordings, [](const auto& each) { return each.second.isIdle(); });
            if (server && (changed.exchange(false) || (isAnyIdle && clocks::steadySeconds() > updatedAt + 1)))
                updateRecordings(server);
            double completeUntil = clocks::steadySeconds() - mixDelay;
            for (auto& [index, recording] : recordings) {
                recording.addToTrack();
                completeUntil = std::min(completeUntil, recording.completeUntil());
            }
            while (mixedUntil + bufferSeconds <= completeUntil && !stop.stop_requested()) {
                fill({mix.floatChannelData(0), bufferFrames});
                onBuffer(mix, mixedUntil);
                mixedUntil += bufferSeconds;
            }
        }
    }

    /// Waits 50 ms. Returns false if the capture is to stop.
    bool waitForMoreSound(const std::stop_token& stop) {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait_for(lock, stop, std::chrono::milliseconds(50),
                                               [] { return false; });
        return !stop.stop_requested();
    }

    /// Starts to record new playback streams. Also starts again for streams that have moved to another
    /// output, because the server ends their recordings.
    void updateRecordings(const std::shared_ptr<SoundServer>& server) {
        updatedAt = clocks::steadySeconds();
        const auto outputs = outputsOf(*server);
        updatePausedRecordings(server, outputs);
        for (const auto& [index, playback] : playbacks(*server, outputs)) {
            const auto existing = recordings.find(index);
            const bool isRecording = existing != recordings.end() && !existing->second.hasEnded() &&
                                     !existing->second.isStalled(playback);
            if (isRecording) {
                existing->second.setGain(playback.gain);
                // A lack of samples that is normal now must not count as a stall later.
                if (!playback.mustDeliverSamples) existing->second.restartIdleTime();
                continue;
            }
            recordings.erase(index);
            recordings.try_emplace(index, server, playback, mixedUntil);
        }
    }

    /// Opens a paused recording of each new output that needs one; see `pausedRecordings`.
    void updatePausedRecordings(const std::shared_ptr<SoundServer>& server,
                                const std::map<std::uint32_t, Output>& outputs) {
        if (server != pausedRecordingsServer) pausedRecordings.clear();
        pausedRecordingsServer = server;
        std::erase_if(pausedRecordings, [&](const auto& each) { return !outputs.contains(each.first); });
        for (const auto& [index, output] : outputs) {
            if (output.isPipeWire) continue;
            SoundStream::Source source = output.source;
            source.isPaused = true;
            pausedRecordings.try_emplace(index, server, "Other programs", source);
        }
    }

    /// Fills the buffer with the next part of the mix.
    void fill(std::span<float> mix) {
        std::ranges::fill(mix, 0.0f);
        for (auto& [index, recording] : recordings) recording.mixInto(mix);
        std::erase_if(recordings, [](const auto& each) { return each.second.isFinished(); });
    }

    BufferHandler onBuffer;
    ErrorHandler onError;
    std::atomic<bool> changed = true; ///< whether playback has changed since the last update
    double updatedAt = 0;             ///< when updateRecordings() was last called
    ReconnectingSoundServer connection;
    std::map<std::uint32_t, StreamRecording> recordings; ///< by the index of the playback stream
    std::shared_ptr<SoundServer> pausedRecordingsServer; ///< the server that `pausedRecordings` belong to
    /// A paused recording for each output of PulseAudio, by the index of the output. While nobody records an
    /// output, PulseAudio fetches up to two seconds of sound from a program in advance, and a new recording
    /// would miss them. A paused recording prevents that. If one fails, it isn't retried: retrying wakes the
    /// output, which the server reports as a change, so there would be another retry, and so on for ever.
    ///
    /// PipeWire doesn't need paused recordings. After a restart of PipeWire, they could even make it hang for
    /// all programs.
    std::map<std::uint32_t, SoundStream> pausedRecordings;
    double mixedUntil = clocks::steadySeconds() - mixDelay; ///< the mix has been delivered up to this time
    std::jthread thread;
};

OtherProgramsAudio::OtherProgramsAudio() = default;
OtherProgramsAudio::~OtherProgramsAudio() = default;

void OtherProgramsAudio::start(BufferHandler onBuffer, ErrorHandler onError) {
    stop();
    capture_ = std::make_unique<Capture>(std::move(onBuffer), std::move(onError));
}

void OtherProgramsAudio::stop() { capture_.reset(); }

} // namespace platform
