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
/// The server sends it in pieces of about 50 ms.
constexpr double mixDelay = 0.2;

/// One playback stream of another program.
struct Playback {
    SoundStream::Source source;
    pa_channel_map output{}; ///< all channels of the output it plays on
    /// Whether samples arrive all the time. If so, a second without any means that the recording has stalled.
    bool deliversSamples = false;
    float level = 1; ///< gain that undoes the program's volume setting
};

/// The recording of one playback stream, on its way into the mix.
class StreamRecording {
public:
    /// Records a stream for the mix, which has already been delivered up to the time `mixed`.
    StreamRecording(std::shared_ptr<SoundServer> server, const Playback& playback, double mixed)
        : stream_(std::move(server), "Other programs", playback.source),
          rate_(playback.source.format.rate),
          channels_(playback.source.channels.channels),
          output_(playback.output),
          level_(playback.level),
          nextLevel_(playback.level),
          track_(mixed) {}

    bool hasEnded() const { return stream_.hasEnded(); }
    bool isFinished() const { return hasEnded() && track_.isEmpty(); }
    /// Returns whether the recording has to be replaced, given the stream's current state. On PipeWire, a
    /// recording stalls, without ending, when its program moves to an output with different channels: from a
    /// headset to the loudspeakers, for example.
    bool isStalled(const Playback& now) const {
        return !pa_channel_map_equal(&now.output, &output_) || (now.deliversSamples && isIdle());
    }
    /// Returns whether nothing has arrived for a second. Either the program is paused, or it has moved to
    /// another output and back.
    bool isIdle() const { return clocks::steadySeconds() - receivedAt_ > 1; }
    /// Call this while the program is paused, so that its silence doesn't count as a stalled recording.
    void rest() { receivedAt_ = clocks::steadySeconds(); }

    /// Changes the gain. The next samples may have been recorded before the change, so the lower gain applies
    /// at first: better too quiet for a moment than a hundred times too loud.
    void setLevel(float level) {
        if (level == nextLevel_) return;
        level_ = std::min(level_, level);
        nextLevel_ = level;
        levelChangedAt_ = clocks::steadySeconds();
    }

    /// Fetches the samples that have arrived.
    void receive() {
        recorded_.clear();
        end_ = stream_.read(recorded_);
        if (!recorded_.empty()) receivedAt_ = clocks::steadySeconds();
    }

    /// Converts the received samples for the mix and adds them to this recording's track. Returns the time up
    /// to which the track is complete. If the recording isn't running, returns infinity, so that the mix
    /// doesn't wait for it.
    double prepare() {
        if (!end_) return std::numeric_limits<double>::infinity();
        std::vector<float> mono(recorded_.size() / channels_), converted;
        for (std::size_t i = 0; i < mono.size() * channels_; ++i) mono[i / channels_] += recorded_[i];
        for (float& sample : mono) sample *= level_ / static_cast<float>(channels_);
        // 0.2 s after the change, all samples have been recorded with the new volume.
        if (*end_ > levelChangedAt_ + 0.2) level_ = nextLevel_;
        converter_.convert(mono, rate_, converted);
        track_.add(converted, *end_);
        return track_.completeUntil();
    }

    void mixInto(std::span<float> mix) { track_.mixInto(mix); }

private:
    SoundStream stream_;
    SampleConverter converter_{SoundTrack::sampleRate};
    double rate_;
    std::size_t channels_;
    pa_channel_map output_;
    float level_, nextLevel_;
    double levelChangedAt_ = 0; ///< when the change was noticed
    double receivedAt_ = clocks::steadySeconds();
    std::vector<float> recorded_; ///< interleaved samples, as the server sent them
    std::optional<double> end_;   ///< the time at which the sample after `recorded_` is heard
    SoundTrack track_;
};

struct Output {
    SoundStream::Source source; ///< the output's monitor, which records everything that is played there
    /// The server applies a program's volume before the sound is recorded. This is the volume at which it
    /// leaves the samples unchanged. It's normally 100 %. On an output with flat volumes, where the loudest
    /// program determines the volume of the output, it's the volume of that program.
    pa_volume_t fullScale = PA_VOLUME_NORM;
    /// Whether the server buffers up to two seconds of a program's sound while nobody records it.
    bool buffersAhead = true;
};

/// Returns the outputs by index.
std::map<std::uint32_t, Output> outputsOf(SoundServer& server) {
    std::map<std::uint32_t, Output> outputs;
    server.each<pa_sink_info>(pa_context_get_sink_info_list, [&](const pa_sink_info& sink) {
        const bool hasFlatVolumes = (sink.flags & PA_SINK_FLAT_VOLUME) != 0;
        outputs[sink.index] = {{sink.monitor_source_name, sink.sample_spec, sink.channel_map},
                               hasFlatVolumes ? PA_VOLUME_MUTED : PA_VOLUME_NORM,
                               std::string_view(sink.driver ? sink.driver : "") != "PipeWire"};
    });
    return outputs;
}

/// Returns what the other programs are playing, by the index of the playback stream.
std::map<std::uint32_t, Playback> playbacks(SoundServer& server, std::map<std::uint32_t, Output> outputs) {
    const auto programs = server.programs();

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
            if (output->second.fullScale != PA_VOLUME_NORM)
                output->second.fullScale = std::max(output->second.fullScale, volume);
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
        playback.output = output.source.channels;
        playback.deliversSamples = !output.buffersAhead && !isPaused;
        playback.source.channels = playedChannels(channels, output.source.channels);
        playback.source.program = index;
        const double loudness = pa_sw_volume_to_linear(volume);
        // Amplifies at most 100-fold, which is 40 dB. A muted stream has no loudness, and is silent anyway.
        if (loudness > 0)
            playback.level =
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
        while (rest(stop)) {
            const auto server = connection.get();
            if (!server && !connection.isRecovering()) {
                onError(AudioError(AudioError::Case::serverLost, "The sound server has gone away."));
                return;
            }
            // If the server doesn't answer, the mix waits here, and the missing sound arrives later.
            for (auto& [index, recording] : recordings) recording.receive();
            const bool isIdle =
                std::ranges::any_of(recordings, [](const auto& each) { return each.second.isIdle(); });
            if (server && (changed.exchange(false) || (isIdle && clocks::steadySeconds() > updatedAt + 1)))
                updateRecordings(server);
            double known = clocks::steadySeconds() - mixDelay;
            for (auto& [index, recording] : recordings) known = std::min(known, recording.prepare());
            for (; mixed + bufferSeconds <= known && !stop.stop_requested(); mixed += bufferSeconds) {
                fill({mix.floatChannelData(0), bufferFrames});
                onBuffer(mix, mixed);
            }
        }
    }

    /// Waits 50 ms for more sound. Returns false if the capture is to stop.
    bool rest(const std::stop_token& stop) {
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
        if (std::exchange(listenersServer, server) != server) listeners.clear();
        std::erase_if(listeners, [&](const auto& each) { return !outputs.contains(each.first); });
        for (const auto& [index, output] : outputs) {
            if (!output.buffersAhead) continue;
            SoundStream::Source source = output.source;
            source.isPaused = true;
            listeners.try_emplace(index, server, "Other programs", source);
        }
        for (const auto& [index, playback] : playbacks(*server, outputs)) {
            const auto known = recordings.find(index);
            if (known != recordings.end() && !known->second.hasEnded() &&
                !known->second.isStalled(playback)) {
                known->second.setLevel(playback.level);
                if (!playback.deliversSamples) known->second.rest();
                continue;
            }
            recordings.erase(index);
            recordings.try_emplace(index, server, playback, mixed);
        }
    }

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
    std::shared_ptr<SoundServer> listenersServer;        ///< the server that `listeners` belong to
    /// A paused recording for each output that buffers ahead. While nobody records an output, up to two
    /// seconds of sound are buffered, and a new recording would miss them. A paused recording prevents that.
    ///
    /// If one fails, it isn't retried: retrying wakes the output, which counts as another change. On
    /// PipeWire, which doesn't buffer ahead, there are none. After a restart of PipeWire, they could even
    /// make it hang for all programs.
    std::map<std::uint32_t, SoundStream> listeners;
    double mixed = clocks::steadySeconds() - mixDelay; ///< the mix has been delivered up to this time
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
