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

/// The stage that provides the samples: it cuts windows out of audio and records live. All samples are 16 kHz
/// mono.
class AudioProcessing {
public:
    using SampleCallback = std::function<void(const std::vector<float>&)>;
    using DeviceId = std::uint32_t; ///< if absent, the user's default microphone

    virtual ~AudioProcessing() = default;

    /// Returns `toLength` samples from `startAt` on, padded with zeros; nothing if `startAt` is out of range.
    virtual std::optional<AudioProcessorOutputType>
    padOrTrim(std::span<const float> fromArray, std::int64_t startAt, std::int64_t toLength) = 0;

    /// Returns what has been recorded since the last start, from the given sample on.
    virtual std::vector<float> audioSamples(std::size_t from) const = 0;
    virtual std::size_t audioSampleCount() const = 0;
    virtual void purgeAudioSamples(std::size_t keepingLast) = 0;
    virtual std::vector<float> relativeEnergy() const = 0; ///< one per recorded buffer, 0 to 1
    virtual int relativeEnergyWindow() const = 0;
    virtual void setRelativeEnergyWindow(int buffers) = 0;

    /// Returns whether the program may record, after asking the user if necessary.
    virtual bool requestRecordPermission() = 0;
    /// Discards the previous recording. The callback gets samples every 0.1 s, on the recording's own thread.
    virtual void startRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) = 0;
    /// The same as a stream. Releasing it stops the recording; stopping the recording ends it.
    virtual StreamReader<std::vector<float>>
    startStreamingRecordingLive(std::optional<DeviceId> inputDeviceID) = 0;
    virtual void pauseRecording() = 0;
    virtual void stopRecording() = 0;
    /// Returns whether the microphone or the sound server has disappeared. Nothing is recorded until a
    /// resume.
    virtual bool isRecordingLost() const { return false; }
    /// Resumes the recording, also after a loss. Without a callback, keeps the previous one.
    virtual void resumeRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) = 0;
};

} // namespace auralex
