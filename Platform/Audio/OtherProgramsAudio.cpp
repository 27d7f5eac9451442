#include "Platform/Audio/OtherProgramsAudio.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/Resampler.h"
#include "Platform/Audio/SoundServer.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

namespace platform {

namespace {

constexpr std::size_t bufferFrames = 1600;

/// What one program plays, as 16 kHz mono, on its way into the mix. The server sends it in pieces of some 50
/// ms, at the pace of a sound card whose clock runs a little faster or slower than ours.
class Voice {
public:
    /// Under the server's lock, as is the destructor.
    Voice(SoundServer& server, const SoundStream::Source& source)
        : stream_(server, "Other programs", source),
          channels_(source.format.channels),
          rate_(static_cast<int>(source.format.rate)),
          resampler_({AV_SAMPLE_FMT_FLT, rate_, channels_}, {AV_SAMPLE_FMT_FLTP, 16000, 1}) {}

    /// Under the server's lock.
    void receive() {
        recorded_.clear();
        stream_.read(recorded_);
    }

    /// Under the server's lock.
    bool hasEnded() const { return !PA_STREAM_IS_GOOD(stream_.state()); }
    bool isOver() const { return hasEnded() && waiting_.empty(); }

    /// Adds the next 0.1 s to the mix.
    void addTo(float* mix) {
        const bool growing = !recorded_.empty();
        convert();
        // A buffer in hand bridges late pieces. A sound shorter than that waits until it is over.
        if (!playing_ && growing && waiting_.size() < 2 * bufferFrames) return;
        const auto count = std::min(waiting_.size(), bufferFrames);
        for (std::size_t frame = 0; frame < count; ++frame) mix[frame] += waiting_[frame];
        playing_ = count == bufferFrames;

        // The clocks' difference is left out or said twice frame by frame, which nobody hears.
        auto used = static_cast<std::ptrdiff_t>(count);
        const auto inHand = waiting_.size() - count;
        if (inHand > 2 * bufferFrames) ++used;
        if (playing_ && growing && inHand < bufferFrames / 2) --used;
        waiting_.erase(waiting_.begin(), waiting_.begin() + used);
    }

private:
    void convert() {
        const auto frames = recorded_.size() / static_cast<std::size_t>(channels_);
        if (frames == 0) return;
        const auto length = waiting_.size(), room = frames * 16000 / static_cast<std::size_t>(rate_) + 64;
        waiting_.resize(length + room);
        auto* output = reinterpret_cast<std::uint8_t*>(waiting_.data() + length);
        const auto* input = reinterpret_cast<const std::uint8_t*>(recorded_.data());
        waiting_.resize(length + static_cast<std::size_t>(resampler_.convert(
                                     &output, static_cast<int>(room), &input, static_cast<int>(frames))));
    }

    SoundStream stream_;
    int channels_, rate_;
    Resampler resampler_;
    std::vector<float> recorded_; ///< since the last buffer, as the server sent it
    std::vector<float> waiting_;  ///< converted, not in the mix yet
    bool playing_ = false;        ///< the last buffer was full of it
};

} // namespace

struct OtherProgramsAudio::Capture {
    Capture(BufferHandler bufferHandler, ErrorHandler errorHandler)
        : onBuffer(std::move(bufferHandler)), onError(std::move(errorHandler)) {
        server.observe(PA_SUBSCRIPTION_MASK_SINK_INPUT | PA_SUBSCRIPTION_MASK_SINK, [this] {
            std::lock_guard lock(mutex);
            changed = true;
            wake.notify_all();
        });
        thread = std::jthread([this](const std::stop_token& stop) { run(stop); });
    }

    ~Capture() {
        thread = {};
        std::lock_guard guard(server);
        voices.clear();
    }

    void run(const std::stop_token& stop) {
        AVAudioPCMBuffer mix(AVAudioFormat::standard(16000, 1), bufferFrames);
        mix.setFrameLength(bufferFrames);
        for (auto next = std::chrono::steady_clock::now();; next += std::chrono::milliseconds(100)) {
            while (hasChangedBefore(next, stop)) follow();
            if (stop.stop_requested()) return;
            if (!server.isConnected()) {
                onError(std::make_exception_ptr(
                    AudioError(AudioError::Case::serverLost, "The sound server has gone away.")));
                return;
            }
            fill(mix.floatChannelData(0));
            onBuffer(mix);
        }
    }

    /// Waits for a change in what the programs play; false when the time is over or the capture is to stop.
    bool hasChangedBefore(std::chrono::steady_clock::time_point time, const std::stop_token& stop) {
        std::unique_lock lock(mutex);
        wake.wait_until(lock, stop, time, [this] { return changed; });
        return std::exchange(changed, false);
    }

    /// Takes up what programs have begun to play, or play elsewhere now: the server ends a recording whose
    /// stream moves to another output.
    void follow() {
        std::map<std::uint32_t, SoundStream::Source> outputs;
        server.each<pa_sink_info>(pa_context_get_sink_info_list, [&](const pa_sink_info& sink) {
            outputs[sink.index] = {sink.monitor_source_name, sink.sample_spec, sink.channel_map};
        });
        const auto programs = server.programs();
        std::map<std::uint32_t, SoundStream::Source> playing;
        server.each<pa_sink_input_info>(
            pa_context_get_sink_input_info_list, [&](const pa_sink_input_info& stream) {
                const auto output = outputs.find(stream.sink);
                const auto program = programs.find(stream.client);
                // Streams of no program, or between a filter's two ends, repeat what a program plays into
                // them.
                const bool repeats =
                    program == programs.end() || pa_proplist_contains(stream.proplist, "node.link-group");
                if (output == outputs.end() || repeats || program->second.isThisProcess()) return;
                playing[stream.index] = output->second;
                playing[stream.index].program = stream.index;
            });

        std::lock_guard guard(server);
        for (const auto& [index, source] : playing) {
            const auto known = voices.find(index);
            if (known != voices.end() && !known->second.hasEnded()) continue;
            voices.erase(index);
            voices.try_emplace(index, server, source);
        }
    }

    void fill(float* mix) {
        std::fill_n(mix, bufferFrames, 0.0f);
        {
            std::lock_guard guard(server);
            for (auto& [index, voice] : voices) voice.receive();
            std::erase_if(voices, [](const auto& each) { return each.second.isOver(); });
        }
        for (auto& [index, voice] : voices) voice.addTo(mix);
    }

    BufferHandler onBuffer;
    ErrorHandler onError;
    std::mutex mutex;
    std::condition_variable_any wake;
    bool changed = true; ///< what the programs play, since follow() looked
    SoundServer server;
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
