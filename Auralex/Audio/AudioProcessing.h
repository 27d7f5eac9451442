#pragma once

#include "Auralex/Models/ModelFeatures.h"
#include "Platform/Tasks/Stream.h"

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

    /// Everything recorded since the last start.
    virtual std::vector<float> audioSamples() const = 0;
    virtual void purgeAudioSamples(std::size_t keepingLast) = 0;
    virtual std::vector<float> relativeEnergy() const = 0; ///< one a recorded buffer, 0 to 1
    virtual int relativeEnergyWindow() const = 0;
    virtual void setRelativeEnergyWindow(int buffers) = 0;

    virtual void startRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) = 0;
    virtual platform::Stream<std::vector<float>>
    startStreamingRecordingLive(std::optional<DeviceId> inputDeviceID) = 0;
    virtual void pauseRecording() = 0;
    virtual void stopRecording() = 0;
    virtual void resumeRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) = 0;
};

} // namespace auralex
