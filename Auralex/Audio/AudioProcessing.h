#pragma once

#include "Auralex/Audio/StreamReader.h"
#include "Auralex/Models/ModelFeatures.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

namespace auralex {

/// The stage of a transcription that provides the sound, as 16 kHz mono samples. It cuts existing audio into
/// windows, and records a microphone.
class AudioProcessing {
public:
    using SampleCallback = std::function<void(const std::vector<float>&)>;
    /// A microphone. Functions that get no id use the user's default one.
    using DeviceId = std::uint32_t;

    virtual ~AudioProcessing() = default;

    /// Returns an array of `toLength` samples, which begins with sample `startAt` of the audio. If the audio
    /// ends earlier, the rest is filled with zeros. Returns nothing if `startAt` isn't in the audio.
    virtual std::optional<AudioProcessorOutputType>
    padOrTrim(std::span<const float> fromArray, std::int64_t startAt, std::int64_t toLength) = 0;

    /// Returns the recorded samples from index `from` on. A new recording deletes the old one.
    virtual std::vector<float> audioSamples(std::size_t from) const = 0;
    virtual std::size_t audioSampleCount() const = 0;
    /// Deletes all recorded samples except the newest `keepingLast`.
    virtual void purgeAudioSamples(std::size_t keepingLast) = 0;
    /// Returns the loudness of each recorded buffer, from 0 to 1.
    virtual std::vector<float> relativeEnergy() const = 0;
    /// Returns how many buffers are recorded from one message in the debug log to the next. The messages tell
    /// the energy of the newest buffer.
    virtual int relativeEnergyWindow() const = 0;
    virtual void setRelativeEnergyWindow(int buffers) = 0;

    /// Returns whether the program may record, after asking the user if necessary.
    virtual bool requestRecordPermission() = 0;
    /// Starts a new recording and discards the previous one. The callback gets the newest samples every
    /// 0.1 s, on the recording's own thread.
    virtual void startRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) = 0;
    /// Starts a new recording, like `startRecordingLive`, but returns the samples as a stream. Releasing the
    /// stream stops the recording, and stopping the recording ends the stream.
    virtual StreamReader<std::vector<float>>
    startStreamingRecordingLive(std::optional<DeviceId> inputDeviceID) = 0;
    virtual void pauseRecording() = 0;
    virtual void stopRecording() = 0;
    /// Returns whether the microphone or the sound server has disappeared. Nothing is recorded until
    /// `resumeRecordingLive` is called.
    virtual bool isRecordingLost() const { return false; }
    /// Continues a recording that was paused or lost. If `callback` is empty, the previous one stays.
    virtual void resumeRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) = 0;
};

} // namespace auralex
