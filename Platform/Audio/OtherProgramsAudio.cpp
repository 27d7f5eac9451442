#include "Platform/Audio/OtherProgramsAudio.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleConverter.h"
#include "Platform/Audio/SoundServer.h"
#include "Platform/System/Date.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <limits>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

namespace platform {

namespace {

constexpr double sampleRate = 16'000;
constexpr std::size_t bufferFrames = 1600;
constexpr double bufferSeconds = bufferFrames / sampleRate;
/// The mix ends so far behind the present: the server sends sound in pieces of some 50 ms.
constexpr double reserve = 0.2;

/// One playback stream of another program.
struct Playback {
    SoundStream::Source source;
    float level = 1; ///< that undoes how far it's turned down
};

/// What one program plays, as 16 kHz mono, on its way into the mix.
class Voice {
public:
    Voice(std::shared_ptr<SoundServer> server, const Playback& playback)
        : stream_(std::move(server), "Other programs", playback.source),
          converter_(playback.source.format.rate, sampleRate),
          channels_(playback.source.channels.channels),
          level_(playback.level),
          nextLevel_(playback.level) {}

    bool hasEnded() const { return !PA_STREAM_IS_GOOD(stream_.state()); }
    bool isOver() const { return hasEnded() && waiting_.empty(); }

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
    }

    /// Makes it ready for the mix, which is made up to the time `mixed`. Returns the time up to which it can
    /// be, for all that this voice will say.
    double prepare(double mixed) {
        if (!end_) return std::numeric_limits<double>::infinity();
        const double next = mixed + static_cast<double>(waiting_.size()) / sampleRate;
        const double late =
            *end_ - static_cast<double>(recorded_.size() / channels_) / converter_.sourceRate() - next;
        // The server's times are some 30 ms off, its pieces follow each other without a gap.
        const bool isGap = late > 0.25;
        if (recorded_.empty()) return isGap ? *end_ : next;

        if (isGap || !isPlaying_) {
            waiting_.resize(waiting_.size() + static_cast<std::size_t>(std::max(0.0, late) * sampleRate));
            drift_ = 0;
        } else {
            drift_ += (late - drift_) / 32;
        }
        isPlaying_ = true;
        convert();
        return mixed + static_cast<double>(waiting_.size()) / sampleRate;
    }

    /// Adds the next 0.1 s to the mix.
    void addTo(float* mix) {
        const auto count = std::min(waiting_.size(), bufferFrames);
        for (std::size_t frame = 0; frame < count; ++frame) mix[frame] += waiting_[frame];
        isPlaying_ = count == bufferFrames;

        // A sound card's clock runs a little faster or slower than ours. The difference is left out or said
        // twice frame by frame, which nobody hears.
        auto used = static_cast<std::ptrdiff_t>(count);
        if (drift_ < -0.01 && waiting_.size() > count) ++used;
        if (drift_ > 0.01 && isPlaying_) --used;
        waiting_.erase(waiting_.begin(), waiting_.begin() + used);
    }

private:
    void convert() {
        std::vector<float> mono(recorded_.size() / channels_);
        for (std::size_t i = 0; i < mono.size() * channels_; ++i) mono[i / channels_] += recorded_[i];
        const float share = level_ / static_cast<float>(channels_);
        for (float& sample : mono) sample *= share;
        converter_.convert(mono, waiting_);
        if (*end_ > levelChanged_ + 0.2) level_ = nextLevel_;
    }

    SoundStream stream_;
    SampleConverter converter_;
    std::size_t channels_;
    float level_, nextLevel_;
    double levelChanged_ = 0;     ///< when it was known
    std::vector<float> recorded_; ///< as the server sent it
    std::optional<double> end_;   ///< when the sample behind it is to be heard
    std::vector<float> waiting_;  ///< converted; its place is where the mix ends
    bool isPlaying_ = false;      ///< the mix ends in the midst of it
    double drift_ = 0;            ///< seconds by which it is mixed too early
};

/// The channels of an output that a program plays into: those of its own names. The server gives one channel
/// to all, or to the centre and both sides.
pa_channel_map playedChannels(const pa_channel_map& program, const pa_channel_map& output) {
    pa_channel_map played{};
    const auto add = [&](pa_channel_position_t position) {
        if (pa_channel_map_has_position(&output, position)) played.map[played.channels++] = position;
    };
    for (int i = 0; i < program.channels; ++i) add(program.map[i]);
    if (played.channels == 0) {
        add(PA_CHANNEL_POSITION_FRONT_LEFT);
        add(PA_CHANNEL_POSITION_FRONT_RIGHT);
    }
    return played.channels == 0 ? output : played;
}

/// What the other programs play now, by the number of the playback stream.
std::map<std::uint32_t, Playback> playbacks(SoundServer& server) {
    struct Output {
        SoundStream::Source source;
        /// The server records a program behind its own slider. Where all sliders of an output move together,
        /// the loudest program is at full scale.
        pa_volume_t fullScale = PA_VOLUME_NORM;
    };
    std::map<std::uint32_t, Output> outputs;
    server.each<pa_sink_info>(pa_context_get_sink_info_list, [&](const pa_sink_info& sink) {
        const bool movesTogether = (sink.flags & PA_SINK_FLAT_VOLUME) != 0;
        outputs[sink.index] = {{sink.monitor_source_name, sink.sample_spec, sink.channel_map},
                               movesTogether ? PA_VOLUME_MUTED : PA_VOLUME_NORM};
    });
    const auto programs = server.programs();

    struct Stream {
        std::uint32_t index;
        const Output& output;
        pa_channel_map channels;
        pa_volume_t volume;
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
            streams.push_back({stream.index, output->second, stream.channel_map, volume});
        });

    std::map<std::uint32_t, Playback> found;
    for (const auto& [index, output, channels, volume] : streams) {
        Playback& playback = found[index];
        playback.source = output.source;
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
        AVAudioPCMBuffer mix(AVAudioFormat::standard(sampleRate, 1), bufferFrames);
        mix.setFrameLength(bufferFrames);
        double mixed = clocks::steadySeconds() - reserve;
        while (rest(stop)) {
            const auto server = connection.get();
            if (!server && !connection.isRecovering()) {
                onError(AudioError(AudioError::Case::serverLost, "The sound server has gone away."));
                return;
            }
            // A server that doesn't answer holds the mix up here: what it still has, it sends later.
            for (auto& [index, voice] : voices) voice.receive();
            if (server && changed.exchange(false)) follow(server);
            double known = clocks::steadySeconds() - reserve;
            for (auto& [index, voice] : voices) known = std::min(known, voice.prepare(mixed));
            for (; mixed + bufferSeconds <= known && !stop.stop_requested(); mixed += bufferSeconds) {
                fill(mix.floatChannelData(0));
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
        for (const auto& [index, playback] : playbacks(*server)) {
            const auto known = voices.find(index);
            if (known != voices.end() && !known->second.hasEnded()) {
                known->second.setLevel(playback.level);
                continue;
            }
            voices.erase(index);
            voices.try_emplace(index, server, playback);
        }
    }

    void fill(float* mix) {
        std::fill_n(mix, bufferFrames, 0.0f);
        for (auto& [index, voice] : voices) voice.addTo(mix);
        std::erase_if(voices, [](const auto& each) { return each.second.isOver(); });
    }

    BufferHandler onBuffer;
    ErrorHandler onError;
    std::atomic<bool> changed = true; ///< what the programs play, since follow() looked
    LastingSoundServer connection;
    std::map<std::uint32_t, Voice> voices; ///< by the number of the playback stream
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
