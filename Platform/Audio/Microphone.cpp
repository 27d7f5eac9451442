#include "Platform/Audio/Microphone.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SoundServer.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace platform {

namespace {

std::optional<SoundServer::Microphone> find(SoundServer& server, std::optional<std::uint32_t> id) {
    if (!id) return server.defaultMicrophone();
    for (const auto& microphone : server.microphones()) {
        if (microphone.index == *id) return microphone;
    }
    return std::nullopt;
}

AVAudioFormat formatOf(const SoundServer::Microphone& microphone) {
    return AVAudioFormat::standard(microphone.format.rate, microphone.format.channels);
}

} // namespace

struct Microphone::Recording {
    Recording(std::optional<std::uint32_t> id, BufferHandler handler) : onBuffer(std::move(handler)) {
        const auto microphone = find(server, id);
        if (!microphone) throw AudioError(AudioError::Case::noInputDevice, "There is no microphone.");
        format = formatOf(*microphone);
        {
            std::lock_guard guard(server);
            stream = std::make_unique<SoundStream>(
                server, "Microphone",
                SoundStream::Source{microphone->name, microphone->format, microphone->channels});
            while (stream->state() == PA_STREAM_CREATING) server.wait();
            if (stream->state() != PA_STREAM_READY) {
                const int reason = pa_context_errno(server.context());
                stream.reset();
                throw AudioError(reason == PA_ERR_ACCESS ? AudioError::Case::captureDenied
                                                         : AudioError::Case::captureFailed,
                                 microphone->description + " cannot be recorded: " + pa_strerror(reason));
            }
        }
        thread = std::thread([this] { run(); });
    }

    ~Recording() {
        {
            std::lock_guard guard(server);
            stopping = true;
            server.wake();
        }
        thread.join();
        std::lock_guard guard(server);
        stream.reset();
    }

    void setPaused(bool pause) {
        std::lock_guard guard(server);
        stream->setPaused(pause);
        paused = pause;
    }

    void run() {
        AVAudioPCMBuffer buffer(format, static_cast<std::size_t>(format.sampleRate / 10));
        while (fill(buffer)) onBuffer(buffer);
    }

    /// Waits for a whole buffer. False when the recording is to end.
    bool fill(AVAudioPCMBuffer& buffer) {
        const std::size_t channels = format.channelCount, frames = buffer.frameCapacity();
        std::lock_guard guard(server);
        for (; !stopping; server.wait()) {
            stream->read(recorded);
            if (paused) recorded.clear();
            if (recorded.size() < frames * channels) continue;
            for (std::size_t channel = 0; channel < channels; ++channel) {
                float* samples = buffer.floatChannelData(channel);
                for (std::size_t frame = 0; frame < frames; ++frame)
                    samples[frame] = recorded[frame * channels + channel];
            }
            buffer.setFrameLength(frames);
            recorded.erase(recorded.begin(),
                           recorded.begin() + static_cast<std::ptrdiff_t>(frames * channels));
            return true;
        }
        return false;
    }

    BufferHandler onBuffer;
    AVAudioFormat format;
    SoundServer server;
    // Below: under the server's lock.
    std::unique_ptr<SoundStream> stream;
    std::vector<float> recorded; ///< interleaved, not handed over yet
    bool paused = false;
    bool stopping = false;

    std::thread thread;
};

std::vector<AudioInputDevice> Microphone::devices() {
    SoundServer server;
    std::vector<AudioInputDevice> devices;
    for (const auto& microphone : server.microphones())
        devices.push_back({microphone.index, microphone.description});
    return devices;
}

Microphone::Microphone(std::optional<std::uint32_t> deviceId) : deviceId_(deviceId) {}
Microphone::~Microphone() = default;

AVAudioFormat Microphone::format() const {
    try {
        SoundServer server;
        const auto microphone = find(server, deviceId_);
        return microphone ? formatOf(*microphone) : AVAudioFormat();
    } catch (const AudioError&) {
        return {}; // no sound server, no microphone
    }
}

void Microphone::start(BufferHandler onBuffer) {
    stop();
    recording_ = std::make_unique<Recording>(deviceId_, std::move(onBuffer));
}

void Microphone::pause() {
    if (recording_) recording_->setPaused(true);
}

void Microphone::resume() {
    if (recording_) recording_->setPaused(false);
}

void Microphone::stop() { recording_.reset(); }

struct MicrophoneObserver::State {
    explicit State(std::function<void()> handler) : onChange(std::move(handler)) {
        connect();
        current = look();
        thread = std::jthread([this](const std::stop_token& stop) { run(stop); });
    }

    void connect() {
        try {
            server = std::make_unique<SoundServer>();
            server->observe(PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SERVER, [this] {
                std::lock_guard guard(mutex);
                changed = true;
                wake.notify_all();
            });
        } catch (const AudioError&) {
            server.reset(); // the next try comes in a second
        }
    }

    std::optional<SoundServer::Microphone> look() {
        return server ? server->defaultMicrophone() : std::nullopt;
    }

    void run(const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            // A lost server counts as no microphone first, however quickly it is back: its recordings are
            // gone.
            if (server && !server->isConnected()) {
                server.reset();
            } else if (!server) {
                connect();
            }
            if (auto seen = look(); seen != current) {
                current = std::move(seen);
                onChange();
            }
            std::unique_lock lock(mutex);
            wake.wait_for(lock, stop, std::chrono::seconds(server ? 3600 : 1), [&] { return changed; });
            changed = false;
        }
    }

    std::function<void()> onChange;
    std::mutex mutex;
    std::condition_variable_any wake;
    bool changed = false;
    std::unique_ptr<SoundServer> server;
    std::optional<SoundServer::Microphone> current;
    std::jthread thread;
};

MicrophoneObserver::MicrophoneObserver(std::function<void()> onChange)
    : state_(std::make_unique<State>(std::move(onChange))) {}
MicrophoneObserver::~MicrophoneObserver() = default;

} // namespace platform
