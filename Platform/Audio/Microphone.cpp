#include "Platform/Audio/Microphone.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SoundServer.h"

#include <atomic>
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
    Recording(std::optional<std::uint32_t> id, BufferHandler bufferHandler, EndHandler endHandler)
        : onBuffer(std::move(bufferHandler)), onEnd(std::move(endHandler)) {
        server->connect();
        try {
            open(id);
        } catch (const AudioError& error) {
            if (error.kind != AudioError::Case::captureFailed) throw;
            open(id); // if the default microphone has just been unplugged, there may be another one
        }
        thread = std::thread([this] { run(); });
    }

    ~Recording() {
        server->abortWaits();
        thread.join();
    }

    void open(std::optional<std::uint32_t> id) {
        const auto microphone = find(*server, id);
        if (!microphone) throw AudioError(AudioError::Case::noInputDevice, "No microphone found.");
        format = formatOf(*microphone);
        stream = std::make_unique<SoundStream>(
            server, "Microphone",
            SoundStream::Source{microphone->name, microphone->format, microphone->channels});
        std::lock_guard guard(*server);
        while (stream->state() == PA_STREAM_CREATING) server->wait();
        if (stream->state() == PA_STREAM_READY) return;
        const int reason = pa_context_errno(server->context());
        throw AudioError(reason == PA_ERR_ACCESS ? AudioError::Case::captureDenied
                                                 : AudioError::Case::captureFailed,
                         microphone->description + " cannot be recorded: " + pa_strerror(reason));
    }

    void setPaused(bool pause) {
        stream->setPaused(pause);
        paused = pause;
    }

    /// Delivers the recorded sound in buffers of 0.1 s until the recording ends. Drops the sound while
    /// paused.
    void run() {
        AVAudioPCMBuffer buffer(format, static_cast<std::size_t>(format.sampleRate / 10));
        buffer.setFrameLength(buffer.frameCapacity());
        const std::size_t samples = buffer.frameCapacity() * format.channelCount;
        while (waitForSound()) {
            const std::optional<double> recordedUntil = stream->read(recorded);
            if (paused || !recordedUntil) recorded.clear();
            while (recorded.size() >= samples) {
                const double recordedSeconds = static_cast<double>(recorded.size()) /
                                               static_cast<double>(format.channelCount) / format.sampleRate;
                deliver(buffer, *recordedUntil - recordedSeconds);
                recorded.erase(recorded.begin(), recorded.begin() + static_cast<std::ptrdiff_t>(samples));
            }
        }
        if (onEnd && stream->hasEnded()) onEnd();
    }

    void deliver(AVAudioPCMBuffer& buffer, double time) {
        for (std::size_t channel = 0; channel < format.channelCount; ++channel) {
            float* samples = buffer.floatChannelData(channel);
            for (std::size_t frame = 0; frame < buffer.frameLength(); ++frame)
                samples[frame] = recorded[frame * format.channelCount + channel];
        }
        onBuffer(buffer, time);
    }

    /// Waits for samples. Returns false if the recording has ended or is about to end.
    bool waitForSound() {
        std::lock_guard guard(*server);
        const auto isOver = [&] { return server->isAborted() || stream->hasEnded(); };
        while (!isOver() && !stream->hasSamples()) server->wait();
        return !isOver();
    }

    BufferHandler onBuffer;
    EndHandler onEnd;
    AVAudioFormat format;
    std::shared_ptr<SoundServer> server = std::make_shared<SoundServer>();
    std::unique_ptr<SoundStream> stream;
    std::vector<float> recorded; ///< interleaved samples, not delivered yet
    std::atomic<bool> paused = false;
    std::thread thread;
};

std::vector<AudioInputDevice> Microphone::devices() {
    SoundServer server;
    server.connect();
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
        server.connect();
        const auto microphone = find(server, deviceId_);
        return microphone ? formatOf(*microphone) : AVAudioFormat();
    } catch (const AudioError&) {
        return {}; // no sound server, no microphone
    }
}

void Microphone::start(BufferHandler onBuffer, EndHandler onEnd) {
    stop();
    recording_ = std::make_unique<Recording>(deviceId_, std::move(onBuffer), std::move(onEnd));
}

void Microphone::pause() {
    if (recording_) recording_->setPaused(true);
}

void Microphone::resume() {
    if (recording_) recording_->setPaused(false);
}

void Microphone::stop() { recording_.reset(); }

struct MicrophoneObserver::State {
    explicit State(std::function<void()> handler)
        : onChange(std::move(handler)),
          // Also observes playback (SINK_INPUT): microphoneInCall() prefers programs that play sound.
          connection(PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SOURCE_OUTPUT |
                         PA_SUBSCRIPTION_MASK_SINK_INPUT | PA_SUBSCRIPTION_MASK_SERVER,
                     [this] {
                         std::lock_guard lock(mutex);
                         changed = true;
                         wake.notify_all();
                     }) {
        current = selectMicrophone();
        thread = std::jthread([this](const std::stop_token& stop) { run(stop); });
    }

    ~State() {
        thread.request_stop();
        connection.abortWaits();
    }

    /// The microphone and its server. If either changes, a recording must be started again.
    struct Selection {
        std::shared_ptr<SoundServer> server;
        std::optional<std::uint32_t> device;
        bool operator==(const Selection&) const = default;
    };
    Selection selectMicrophone() {
        auto server = connection.get();
        isConnected = server != nullptr;
        const auto microphone = server ? server->microphoneInCall(programInCall) : std::nullopt;
        if (!microphone) return {};
        return {std::move(server), microphone->index};
    }

    void run(const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            Selection selection = selectMicrophone();
            const bool mayComeBack = !selection.device && connection.isRecovering();
            if (selection != current && !mayComeBack && !stop.stop_requested()) {
                std::unique_lock lock(mutex);
                // Swaps, so that the old server isn't destroyed under the lock. Its destructor waits for
                // callbacks, which take the lock.
                std::swap(current, selection);
                lock.unlock();
                onChange();
            }
            std::unique_lock lock(mutex);
            // A connected server reports every change, so the wait may last an hour. Otherwise, look every
            // second whether the server or the microphone is back.
            const int seconds = isConnected && !mayComeBack ? 3600 : 1;
            wake.wait_for(lock, stop, std::chrono::seconds(seconds), [&] { return changed; });
            // Waits another 100 ms. A call that switches microphones has none for a moment, and one change
            // causes several events.
            wake.wait_for(lock, stop, std::chrono::milliseconds(100), [] { return false; });
            changed = false;
        }
    }

    std::function<void()> onChange;
    std::mutex mutex;
    std::condition_variable_any wake;
    bool changed = false;
    ReconnectingSoundServer connection;
    bool isConnected = false;
    std::string programInCall; ///< the program that records a microphone
    Selection current;         ///< written by the thread, under the mutex
    std::jthread thread;
};

MicrophoneObserver::MicrophoneObserver(std::function<void()> onChange)
    : state_(std::make_unique<State>(std::move(onChange))) {}
MicrophoneObserver::~MicrophoneObserver() = default;

std::optional<std::uint32_t> MicrophoneObserver::device() const {
    std::lock_guard lock(state_->mutex);
    return state_->current.device;
}

} // namespace platform
