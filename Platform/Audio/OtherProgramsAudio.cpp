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
/// The mix ends so far behind the present: the server sends sound in pieces of some 50 ms.
constexpr double reserve = 0.2;

/// One playback stream of another program.
struct Playback {
    SoundStream::Source source;
    pa_channel_map output{}; ///< all channels of where it plays
    bool isRecorded = false; ///< for certain, so that a recording without samples is deaf
    float level = 1;         ///< that undoes how far it's turned down
};

/// What one program plays, on its way into the mix.
class Voice {
public:
    /// The mix is made up to the time `mixed`.
    Voice(std::shared_ptr<SoundServer> server, const Playback& playback, double mixed)
        : stream_(std::move(server), "Other programs", playback.source),
          rate_(playback.source.format.rate),
          channels_(playback.source.channels.channels),
          output_(playback.output),
          level_(playback.level),
          nextLevel_(playback.level),
          track_(mixed) {}

    bool hasEnded() const { return stream_.hasEnded(); }
    bool isOver() const { return hasEnded() && track_.isEmpty(); }
    /// On PipeWire a recording goes deaf, without an end, when its program moves to an output with other
    /// channels: from a headset to the loudspeakers, say.
    bool isDeaf(const Playback& now) const {
        return !pa_channel_map_equal(&now.output, &output_) || (now.isRecorded && isStill());
    }
    /// Nothing has come for a while: the program pauses, or it has moved there and back.
    bool isStill() const { return clocks::steadySeconds() - received_ > 1; }
    /// Its program pauses: what it brings when that goes on is whole.
    void rest() { received_ = clocks::steadySeconds(); }

    /// What comes next may have been recorded before the change: better too quiet for a moment than a hundred
    /// times too loud.
    void setLevel(float level) {
        if (level == nextLevel_) return;
        level_ = std::min(level_, level);
        nextLevel_ = level;
        levelChanged_ = clocks::steadySeconds();
    }

    /// Takes what has come.
    void receive() {
        recorded_.clear();
        end_ = stream_.read(recorded_);
        if (!recorded_.empty()) received_ = clocks::steadySeconds();
    }

    /// Makes it ready. Returns how far the mix can be made, for all that this voice will say.
    double prepare() {
        if (!end_) return std::numeric_limits<double>::infinity();
        std::vector<float> mono(recorded_.size() / channels_), converted;
        for (std::size_t i = 0; i < mono.size() * channels_; ++i) mono[i / channels_] += recorded_[i];
        for (float& sample : mono) sample *= level_ / static_cast<float>(channels_);
        if (*end_ > levelChanged_ + 0.2) level_ = nextLevel_;
        converter_.convert(mono, rate_, converted);
        track_.add(converted, *end_);
        return track_.knownUntil();
    }

    void mixInto(std::span<float> mix) { track_.mixInto(mix); }

private:
    SoundStream stream_;
    SampleConverter converter_{SoundTrack::sampleRate};
    double rate_;
    std::size_t channels_;
    pa_channel_map output_;
    float level_, nextLevel_;
    double levelChanged_ = 0; ///< when it was known
    double received_ = clocks::steadySeconds();
    std::vector<float> recorded_; ///< as the server sent it
    std::optional<double> end_;   ///< when the sample behind it is to be heard
    SoundTrack track_;
};

struct Output {
    SoundStream::Source source; ///< what all programs play there
    /// The server records a program behind its own slider. Where all sliders of an output move together, the
    /// loudest program is at full scale.
    pa_volume_t fullScale = PA_VOLUME_NORM;
    bool takesAhead = true; ///< up to two seconds of a program's sound, as long as nobody listens
};

/// By their numbers.
std::map<std::uint32_t, Output> outputsOf(SoundServer& server) {
    std::map<std::uint32_t, Output> outputs;
    server.each<pa_sink_info>(pa_context_get_sink_info_list, [&](const pa_sink_info& sink) {
        const bool movesTogether = (sink.flags & PA_SINK_FLAT_VOLUME) != 0;
        outputs[sink.index] = {{sink.monitor_source_name, sink.sample_spec, sink.channel_map},
                               movesTogether ? PA_VOLUME_MUTED : PA_VOLUME_NORM,
                               std::string_view(sink.driver ? sink.driver : "") != "PipeWire"};
    });
    return outputs;
}

/// What the other programs play now, by the number of the playback stream.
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
            // Streams of no program, or between a filter's two ends, repeat what a program plays into them.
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
        playback.isRecorded = !output.takesAhead && !isPaused;
        playback.source.channels = playedChannels(channels, output.source.channels);
        playback.source.program = index;
        const double loudness = pa_sw_volume_to_linear(volume);
        // 40 dB at most. What is muted is silence already.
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
        connection.giveUp();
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
            // A server that doesn't answer holds the mix up here: what it still has, it sends later.
            for (auto& [index, voice] : voices) voice.receive();
            const bool isStill =
                std::ranges::any_of(voices, [](const auto& each) { return each.second.isStill(); });
            if (server && (changed.exchange(false) || (isStill && clocks::steadySeconds() > lookedAt + 1)))
                follow(server);
            double known = clocks::steadySeconds() - reserve;
            for (auto& [index, voice] : voices) known = std::min(known, voice.prepare());
            for (; mixed + bufferSeconds <= known && !stop.stop_requested(); mixed += bufferSeconds) {
                fill({mix.floatChannelData(0), bufferFrames});
                onBuffer(mix, mixed);
            }
        }
    }

    /// For a moment; false when the capture is to stop.
    bool rest(const std::stop_token& stop) {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait_for(lock, stop, std::chrono::milliseconds(50),
                                               [] { return false; });
        return !stop.stop_requested();
    }

    /// Takes up what programs have begun to play, or play elsewhere now: the server ends a recording whose
    /// stream moves to another output.
    void follow(const std::shared_ptr<SoundServer>& server) {
        lookedAt = clocks::steadySeconds();
        const auto outputs = outputsOf(*server);
        if (std::exchange(followed, server) != server) listeners.clear();
        std::erase_if(listeners, [&](const auto& each) { return !outputs.contains(each.first); });
        for (const auto& [index, output] : outputs) {
            if (!output.takesAhead) continue;
            SoundStream::Source source = output.source;
            source.isPaused = true;
            listeners.try_emplace(index, server, "Other programs", source);
        }
        for (const auto& [index, playback] : playbacks(*server, outputs)) {
            const auto known = voices.find(index);
            if (known != voices.end() && !known->second.hasEnded() && !known->second.isDeaf(playback)) {
                known->second.setLevel(playback.level);
                if (!playback.isRecorded) known->second.rest();
                continue;
            }
            voices.erase(index);
            voices.try_emplace(index, server, playback, mixed);
        }
    }

    void fill(std::span<float> mix) {
        std::ranges::fill(mix, 0.0f);
        for (auto& [index, voice] : voices) voice.mixInto(mix);
        std::erase_if(voices, [](const auto& each) { return each.second.isOver(); });
    }

    BufferHandler onBuffer;
    ErrorHandler onError;
    std::atomic<bool> changed = true; ///< what the programs play, since follow() looked
    double lookedAt = 0;              ///< when follow() did
    LastingSoundServer connection;
    std::map<std::uint32_t, Voice> voices; ///< by the number of the playback stream
    std::shared_ptr<SoundServer> followed; ///< whose outputs have the listeners
    /// One an output that takes sound ahead, which hears nothing: a recording that begins while nobody
    /// listens has missed that sound. One that fails isn't tried again: trying wakes the output, which is a
    /// change to follow. On PipeWire they are of no use, and after a restart of it they could make it hang
    /// for everybody.
    std::map<std::uint32_t, SoundStream> listeners;
    double mixed = clocks::steadySeconds() - reserve; ///< up to there the mix is handed over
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
