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
    std::mutex controlMutex;       ///< held while a recording is started, paused or ended
    int latestRecordingNumber = 0; ///< counted from 1
    std::optional<DeviceId> lastInputDevice;

    /// Guards the recorded sound, and the stream and the callback that receive it.
    std::mutex soundMutex;
    /// The stream that `startStreamingRecordingLive` returned, or one that nobody reads. It is replaced only
    /// while both mutexes are held, so holding either is enough to use it.
    platform::Stream<std::vector<float>> stream;
    /// A deque grows without copying its contents, and can be cut at the front.
    std::deque<float> samples;
    std::vector<BufferEnergy> energy;
    SampleCallback callback;
    int buffersPerLogMessage = 20;
    std::atomic<bool> isInputSuppressed = false;
    std::atomic<bool> isMicrophoneLost = false;

    /// Declared last, so that its thread ends before the members that it uses are destroyed.
    std::unique_ptr<Microphone> microphone;

    /// Starts a new recording and returns its number.
    int start(std::optional<DeviceId> inputDeviceID, SampleCallback newCallback,
              const platform::Stream<std::vector<float>>& newStream = {}) {
        const std::lock_guard controlLock(controlMutex);
        stop();
        {
            const std::lock_guard soundLock(soundMutex);
            stream = newStream;
            samples.clear();
            energy.clear();
            // After this, `newCallback` holds the old callback. It is destroyed after `soundMutex` is
            // released, because its destructor may use this recorder.
            callback.swap(newCallback);
        }
        open(inputDeviceID);
        return ++latestRecordingNumber;
    }

    /// Opens the microphone, or the default one if there is no device with this id.
    void open(std::optional<DeviceId> inputDeviceID) {
        const auto record = [this](std::optional<DeviceId> device) {
            auto opened = std::make_unique<Microphone>(device);
            isMicrophoneLost = false;
            const auto converter = std::make_shared<SampleConverter>(Constants::sampleRate);
            const auto onBuffer = [this, converter](const auto& buffer, double) {
                receive(buffer, *converter);
            };
            // Has a copy of the stream, because it runs on the microphone's thread without a mutex.
            const auto onEnd = [this, openStream = stream]() mutable { reportLoss(openStream); };
            opened->start(onBuffer, onEnd);
            microphone = std::move(opened);
        };
        try {
            record(inputDeviceID);
            if (inputDeviceID) Logging::info("Successfully set input device.");
        } catch (const AudioError& error) {
            if (!inputDeviceID || error.kind != AudioError::Case::noInputDevice) throw;
            Logging::error(std::string("Error setting Audio Unit property: ") + error.what());
            record(std::nullopt); // the device doesn't exist, so the default one is used
        }
        lastInputDevice = inputDeviceID;
    }

    /// Ends the stream with an error, because the microphone has disappeared.
    void reportLoss(platform::Stream<std::vector<float>>& openStream) {
        const AudioError error(AudioError::Case::serverLost,
                               "The connection to the microphone or the sound server was lost.");
        Logging::error(error.what());
        isMicrophoneLost = true;
        openStream.finish(std::make_exception_ptr(error));
    }

    void stop() {
        microphone.reset();
        isMicrophoneLost = false;
        stream.finish();
    }

    void receive(const AVAudioPCMBuffer& buffer, SampleConverter& converter) {
        std::vector<float> samples;
        if (buffer.format().sampleRate == Constants::sampleRate) {
            // Microphones with this rate, such as those of headsets, usually have only one channel.
            const float* firstChannel = buffer.floatChannelData(0);
            samples.assign(firstChannel, firstChannel + buffer.frameLength());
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
        const std::lock_guard lock(soundMutex);
        stream.finish(); // only the old callback wrote to it
        callback.swap(newCallback);
    }

    void processBuffer(const std::vector<float>& buffer) {
        std::unique_lock lock(soundMutex);
        const std::size_t oldCount = samples.size();
        samples.insert(samples.end(), buffer.begin(), buffer.end());
        // The loudness is measured relative to the quietest of the previous buffers.
        constexpr std::size_t comparedBuffers = 20; // 2 s
        float quietest = std::numeric_limits<float>::infinity();
        for (const BufferEnergy& previous : std::span(energy).last(std::min(energy.size(), comparedBuffers)))
            quietest = std::min(quietest, previous.avg);
        const BufferEnergy newest{calculateEnergy(buffer), calculateRelativeEnergy(buffer, quietest)};
        energy.push_back(newest);
        const SampleCallback currentCallback = callback;
        const std::size_t count = samples.size();
        const std::size_t samplesPerLogMessage = minBufferLength * std::max(buffersPerLogMessage, 1);
        lock.unlock();

        if (currentCallback) currentCallback(buffer);
        const bool isMessageDue = count / samplesPerLogMessage > oldCount / samplesPerLogMessage;
        if (!isMessageDue) return;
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
    const std::lock_guard lock(recorder_->soundMutex);
    const auto& samples = recorder_->samples;
    return {samples.begin() + static_cast<std::ptrdiff_t>(std::min(from, samples.size())), samples.end()};
}

std::size_t AudioProcessor::audioSampleCount() const {
    const std::lock_guard lock(recorder_->soundMutex);
    return recorder_->samples.size();
}

void AudioProcessor::purgeAudioSamples(std::size_t keepingLast) {
    const std::lock_guard lock(recorder_->soundMutex);
    auto& samples = recorder_->samples;
    if (samples.size() > keepingLast)
        samples.erase(samples.begin(), samples.end() - static_cast<std::ptrdiff_t>(keepingLast));
}

std::vector<AudioProcessor::BufferEnergy> AudioProcessor::audioEnergy() const {
    const std::lock_guard lock(recorder_->soundMutex);
    return recorder_->energy;
}

std::vector<float> AudioProcessor::relativeEnergy() const {
    const std::lock_guard lock(recorder_->soundMutex);
    std::vector<float> relative;
    for (const BufferEnergy& energy : recorder_->energy) relative.push_back(energy.rel);
    return relative;
}

int AudioProcessor::relativeEnergyWindow() const {
    const std::lock_guard lock(recorder_->soundMutex);
    return recorder_->buffersPerLogMessage;
}

void AudioProcessor::setRelativeEnergyWindow(int buffers) {
    const std::lock_guard lock(recorder_->soundMutex);
    recorder_->buffersPerLogMessage = buffers;
}

void AudioProcessor::processBuffer(const std::vector<float>& buffer) { recorder_->processBuffer(buffer); }

AudioProcessor::SampleCallback AudioProcessor::audioBufferCallback() const {
    const std::lock_guard lock(recorder_->soundMutex);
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
    int recordingNumber = 0;
    try {
        // The callback fills the stream. The recorder ends it when the recording stops.
        recordingNumber = recorder_->start(
            inputDeviceID, [stream](const auto& samples) mutable { stream.push(samples); }, stream);
    } catch (const AudioError&) {
        stream.finish(std::current_exception());
    }
    // Runs when nobody reads the stream any more.
    const auto stopThisRecording = [weakRecorder = std::weak_ptr(recorder_), recordingNumber] {
        const auto recorder = weakRecorder.lock();
        if (!recorder) return;
        // Destroyed only after the locks, because the callback's destructor may use the recorder.
        SampleCallback oldCallback;
        const std::lock_guard controlLock(recorder->controlMutex);
        if (recordingNumber != recorder->latestRecordingNumber) return; // a newer recording has started
        recorder->stop();
        const std::lock_guard soundLock(recorder->soundMutex);
        recorder->callback.swap(oldCallback);
    };
    return {stream, stopThisRecording};
}

void AudioProcessor::pauseRecording() {
    const std::lock_guard lock(recorder_->controlMutex);
    if (recorder_->microphone) recorder_->microphone->pause();
}

void AudioProcessor::stopRecording() {
    const std::lock_guard lock(recorder_->controlMutex);
    recorder_->stop();
}

bool AudioProcessor::isRecordingLost() const { return recorder_->isMicrophoneLost; }

void AudioProcessor::resumeRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) {
    if (callback) recorder_->replaceCallback(std::move(callback));
    const std::lock_guard lock(recorder_->controlMutex);
    if (recorder_->microphone && !recorder_->isMicrophoneLost &&
        recorder_->lastInputDevice == inputDeviceID) {
        recorder_->microphone->resume();
    } else {
        recorder_->microphone.reset();
        recorder_->open(inputDeviceID);
    }
}

} // namespace auralex
