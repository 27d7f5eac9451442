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

/// The stage that has the samples: it cuts windows out of audio and records live. All samples are 16 kHz
/// mono.
class AudioProcessing {
public:
    using SampleCallback = std::function<void(const std::vector<float>&)>;
    using DeviceId = std::uint32_t; ///< none: the user's default microphone

    virtual ~AudioProcessing() = default;

    /// Exactly `toLength` samples, those from `startAt` on with zeros behind them. Nothing when `startAt`
    /// lies outside.
    virtual std::optional<AudioProcessorOutputType>
    padOrTrim(std::span<const float> fromArray, std::int64_t startAt, std::int64_t toLength) = 0;

    /// What was recorded since the last start, from one sample on.
    virtual std::vector<float> audioSamples(std::size_t from) const = 0;
    virtual std::size_t audioSampleCount() const = 0;
    virtual void purgeAudioSamples(std::size_t keepingLast) = 0;
    virtual std::vector<float> relativeEnergy() const = 0; ///< one a recorded buffer, 0 to 1
    virtual int relativeEnergyWindow() const = 0;
    virtual void setRelativeEnergyWindow(int buffers) = 0;

    /// Whether the user lets this program record. Asks, where somebody has to be asked.
    virtual bool requestRecordPermission() = 0;
    /// Forgets the recording before. The callback gets every 0.1 s, on a thread of the recording's own.
    virtual void startRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) = 0;
    /// The same as a stream. Letting go of it stops the recording; stopping the recording ends it.
    virtual StreamReader<std::vector<float>>
    startStreamingRecordingLive(std::optional<DeviceId> inputDeviceID) = 0;
    virtual void pauseRecording() = 0;
    virtual void stopRecording() = 0;
    /// The microphone or the sound server went away while recording: nothing comes until it is resumed.
    virtual bool isRecordingLost() const { return false; }
    /// Goes on with the recording, also after a loss. Without a callback the one before stays.
    virtual void resumeRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) = 0;
};

} // namespace auralex
