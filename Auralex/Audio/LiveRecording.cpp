#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Models/Constants.h"
#include "Auralex/Models/Logging.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleConverter.h"
#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <limits>
#include <mutex>
#include <utility>

namespace auralex {

using platform::AudioError;
using platform::AVAudioPCMBuffer;
using platform::Microphone;
using platform::SampleConverter;

struct AudioProcessor::Recorder {
    // `control` is held while a recording is started, paused or ended.
    std::mutex control;
    int recordings = 0; ///< how many have been started so far
    std::optional<DeviceId> lastInputDevice;

    // `mutex` guards the recorded sound, and the stream and the callback that receive it.
    std::mutex mutex;
    /// The stream that `startStreamingRecordingLive` returned, or one that nobody reads. It is replaced only
    /// while both mutexes are held, so holding either is enough to use it.
    platform::Stream<std::vector<float>> stream;
    /// A deque grows without copying its contents, and can be cut at the front.
    std::deque<float> samples;
    std::vector<BufferEnergy> energy;
    SampleCallback callback;
    int relativeEnergyWindow = 20; ///< buffers between two messages in the log
    std::atomic<bool> isInputSuppressed = false;
    std::atomic<bool> isLost = false;

    /// Its thread uses the other members. As the last one, it is destroyed before them.
    std::unique_ptr<Microphone> microphone;

    /// Starts a new recording and returns its number.
    int start(std::optional<DeviceId> inputDeviceID, SampleCallback newCallback,
              const platform::Stream<std::vector<float>>& newStream = {}) {
        const std::lock_guard guard(control);
        stop();
        {
            const std::lock_guard lock(mutex);
            stream = newStream;
            samples.clear();
            energy.clear();
            // After this, `newCallback` holds the old callback. It is destroyed after `mutex` is released,
            // because it may own anything.
            callback.swap(newCallback);
        }
        open(inputDeviceID);
        return ++recordings;
    }

    /// Opens the microphone, or the default one if there is no device with this id.
    void open(std::optional<DeviceId> inputDeviceID) {
        const auto record = [this](std::optional<DeviceId> device) {
            auto opened = std::make_unique<Microphone>(device);
            isLost = false;
            opened->start([this, converter = std::make_shared<SampleConverter>(Constants::sampleRate)](
                              const auto& buffer, double) { receive(buffer, *converter); },
                          [this, lostStream = stream]() mutable { reportLoss(lostStream); });
            microphone = std::move(opened);
        };
        try {
            record(inputDeviceID);
            if (inputDeviceID) Logging::info("Successfully set input device.");
        } catch (const AudioError& error) {
            if (!inputDeviceID || error.kind != AudioError::Case::noInputDevice) throw;
            Logging::error(std::string("Error setting Audio Unit property: ") + error.what());
            record(std::nullopt);
        }
        lastInputDevice = inputDeviceID;
    }

    void reportLoss(platform::Stream<std::vector<float>>& lostStream) {
        const AudioError error(AudioError::Case::serverLost,
                               "The microphone or the sound server has gone away.");
        Logging::error(error.what());
        isLost = true;
        lostStream.finish(std::make_exception_ptr(error));
    }

    void stop() {
        microphone.reset();
        isLost = false;
        stream.finish();
    }

    void receive(const AVAudioPCMBuffer& buffer, SampleConverter& converter) {
        std::vector<float> samples;
        if (buffer.format().sampleRate == Constants::sampleRate) {
            const float* sound = buffer.floatChannelData(0);
            samples.assign(sound, sound + buffer.frameLength());
        } else {
            try {
                converter.convert(buffer.mean(), buffer.format().sampleRate, samples);
            } catch (const AudioError& error) {
                Logging::error(std::string("Failed to resample buffer: ") + error.what());
                return;
            }
        }
        if (isInputSuppressed) std::ranges::fill(samples, 0.0f);
        processBuffer(samples);
    }

    void replaceCallback(SampleCallback newCallback) {
        const std::lock_guard lock(mutex);
        // Only the old callback wrote to the stream.
        stream.finish();
        callback.swap(newCallback);
    }

    void processBuffer(const std::vector<float>& buffer) {
        std::unique_lock lock(mutex);
        const std::size_t before = samples.size();
        samples.insert(samples.end(), buffer.begin(), buffer.end());
        // The loudness is measured relative to the quietest of the previous 20 buffers (2 s).
        float quietest = std::numeric_limits<float>::infinity();
        for (auto i = energy.size() - std::min<std::size_t>(energy.size(), 20); i < energy.size(); ++i)
            quietest = std::min(quietest, energy[i].avg);
        const BufferEnergy newest{calculateEnergy(buffer), calculateRelativeEnergy(buffer, quietest)};
        energy.push_back(newest);
        const SampleCallback currentCallback = callback;
        const std::size_t count = samples.size(),
                          logInterval = minBufferLength * std::max(relativeEnergyWindow, 1);
        lock.unlock();

        if (currentCallback) currentCallback(buffer);
        // Logs a message only once for every `logInterval` samples.
        if (count / logInterval == before / logInterval) return;
        const auto text = [](float value) {
            return platform::numbers::toText(value, /*keepsPointZero=*/true);
        };
        Logging::debug(fmt::format("Current audio size: {} samples, most recent buffer: {} samples, "
                                   "most recent energy: ({}, {}, {}, {})",
                                   count, buffer.size(), text(newest.rel), text(newest.avg), text(newest.max),
                                   text(newest.min)));
    }
};

AudioProcessor::AudioProcessor() : recorder_(std::make_shared<Recorder>()) {}
AudioProcessor::~AudioProcessor() { AudioProcessor::stopRecording(); }

std::vector<AudioProcessor::AudioDevice> AudioProcessor::getAudioDevices() {
    try {
        return Microphone::devices();
    } catch (const AudioError&) {
        Logging::error("Error: Unable to get the number of audio devices.");
        return {};
    }
}

std::vector<float> AudioProcessor::audioSamples(std::size_t from) const {
    const std::lock_guard lock(recorder_->mutex);
    const auto& samples = recorder_->samples;
    return {samples.begin() + static_cast<std::ptrdiff_t>(std::min(from, samples.size())), samples.end()};
}

std::size_t AudioProcessor::audioSampleCount() const {
    const std::lock_guard lock(recorder_->mutex);
    return recorder_->samples.size();
}

void AudioProcessor::purgeAudioSamples(std::size_t keepingLast) {
    const std::lock_guard lock(recorder_->mutex);
    auto& samples = recorder_->samples;
    if (samples.size() > keepingLast)
        samples.erase(samples.begin(), samples.end() - static_cast<std::ptrdiff_t>(keepingLast));
}

std::vector<AudioProcessor::BufferEnergy> AudioProcessor::audioEnergy() const {
    const std::lock_guard lock(recorder_->mutex);
    return recorder_->energy;
}

std::vector<float> AudioProcessor::relativeEnergy() const {
    const std::lock_guard lock(recorder_->mutex);
    std::vector<float> relative;
    for (const BufferEnergy& energy : recorder_->energy) relative.push_back(energy.rel);
    return relative;
}

int AudioProcessor::relativeEnergyWindow() const {
    const std::lock_guard lock(recorder_->mutex);
    return recorder_->relativeEnergyWindow;
}

void AudioProcessor::setRelativeEnergyWindow(int buffers) {
    const std::lock_guard lock(recorder_->mutex);
    recorder_->relativeEnergyWindow = buffers;
}

void AudioProcessor::processBuffer(const std::vector<float>& buffer) { recorder_->processBuffer(buffer); }

AudioProcessor::SampleCallback AudioProcessor::audioBufferCallback() const {
    const std::lock_guard lock(recorder_->mutex);
    return recorder_->callback;
}

void AudioProcessor::setAudioBufferCallback(SampleCallback callback) {
    recorder_->replaceCallback(std::move(callback));
}

void AudioProcessor::setInputSuppressed(bool suppressed) { recorder_->isInputSuppressed = suppressed; }
bool AudioProcessor::isInputSuppressed() const { return recorder_->isInputSuppressed; }

void AudioProcessor::startRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) {
    recorder_->start(inputDeviceID, std::move(callback));
}

StreamReader<std::vector<float>>
AudioProcessor::startStreamingRecordingLive(std::optional<DeviceId> inputDeviceID) {
    platform::Stream<std::vector<float>> stream;
    int recording = 0;
    try {
        recording = recorder_->start(
            inputDeviceID, [stream](const auto& samples) mutable { stream.push(samples); }, stream);
    } catch (const AudioError&) {
        stream.finish(std::current_exception());
    }
    // The function stops the recording when nobody reads the stream any more.
    return {stream, [recorder = std::weak_ptr(recorder_), recording] {
                const auto alive = recorder.lock();
                if (!alive) return;
                // Receives the old callback, which may own anything. Declared before the locks, so it is
                // destroyed after they are released.
                SampleCallback unused;
                const std::lock_guard control(alive->control);
                if (alive->recordings != recording) return; // a newer recording has started
                alive->stop();
                const std::lock_guard lock(alive->mutex);
                alive->callback.swap(unused);
            }};
}

void AudioProcessor::pauseRecording() {
    const std::lock_guard control(recorder_->control);
    if (recorder_->microphone) recorder_->microphone->pause();
}

void AudioProcessor::stopRecording() {
    const std::lock_guard control(recorder_->control);
    recorder_->stop();
}

bool AudioProcessor::isRecordingLost() const { return recorder_->isLost; }

void AudioProcessor::resumeRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) {
    if (callback) recorder_->replaceCallback(std::move(callback));
    const std::lock_guard control(recorder_->control);
    if (recorder_->microphone && !recorder_->isLost && recorder_->lastInputDevice == inputDeviceID) {
        recorder_->microphone->resume();
    } else {
        recorder_->microphone.reset();
        recorder_->open(inputDeviceID);
    }
}

} // namespace auralex
