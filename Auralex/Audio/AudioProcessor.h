#pragma once

#include "Auralex/Audio/AudioInputOptions.h"
#include "Auralex/Audio/AudioProcessing.h"
#include "Auralex/Audio/StreamReader.h"
#include "Auralex/Audio/VoiceActivityDetector.h"
#include "Auralex/Models/AudioChunk.h"
#include "Auralex/Models/TranscriptionResult.h"
#include "Platform/Audio/Microphone.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace auralex {

/// A piece of a file that is being read.
struct IncrementalFileChunk {
    AudioChunk audioChunk;
    std::function<void()> completionSignal; ///< to be called when done with it, so that another can be read
};

/// Loads sound files, cuts windows out of samples, measures their loudness and records the microphone.
/// Thread-safe, except that a recording's callback must not start or stop recordings.
class AudioProcessor : public AudioProcessing {
public:
    using ChannelMode = AudioInputOptions::ChannelMode;
    using Range = VoiceActivityDetector::Range;

    AudioProcessor();
    ~AudioProcessor() override; ///< stops recording

    // Sound files of every kind that the machine can decode.

    /// Loads the file, or the part between two times in seconds. Throws WhisperError and AudioError.
    static std::vector<float> loadAudioAsFloatArray(const platform::Path& fromPath,
                                                    const ChannelMode& channelMode = {}, double startTime = 0,
                                                    std::optional<double> endTime = std::nullopt);
    /// Loads several files at once. Returns one outcome per file, in order.
    static std::vector<Outcome<std::vector<float>>> loadAudio(const std::vector<platform::Path>& fromPaths,
                                                              const ChannelMode& channelMode = {});
    /// Loads one file as a buffer.
    static platform::AVAudioPCMBuffer loadAudio(const platform::Path& fromPath,
                                                const ChannelMode& channelMode = {}, double startTime = 0,
                                                std::optional<double> endTime = std::nullopt);
    /// Reads ahead while earlier pieces are transcribed, and cuts at silences into pieces that fit a window.
    /// Throws WhisperError if an argument is invalid or there is no file; later failures end the stream. Uses
    /// an EnergyVAD by default.
    static StreamReader<IncrementalFileChunk>
    loadFileIncrementally(const platform::Path& fromPath, const ChannelMode& channelMode,
                          double chunkDurationSeconds, int maxBufferedChunks, std::int64_t maxChunkLength,
                          std::shared_ptr<const VoiceActivityDetector> vad = nullptr);

    /// Mixes several channels into one that is as loud as the loudest.
    static std::vector<float> convertToMono(const platform::AVAudioPCMBuffer& buffer,
                                            const ChannelMode& mode);
    /// Appends frames of another buffer, as many as fit. Returns false, and does nothing, if the formats
    /// differ or there are no such frames.
    static bool appendContents(platform::AVAudioPCMBuffer& to, const platform::AVAudioPCMBuffer& of,
                               std::size_t startingFrame, std::size_t frameCount);

    // Windows, and their loudness. Energy is the root mean square of samples.

    /// Invalid samples, such as NaN, become silence.
    static std::optional<platform::MLMultiArray> padOrTrimAudio(std::span<const float> fromArray,
                                                                std::int64_t startAt, std::int64_t toLength);
    std::optional<AudioProcessorOutputType> padOrTrim(std::span<const float> fromArray, std::int64_t startAt,
                                                      std::int64_t toLength) override;

    struct Energy {
        float avg = 0; ///< root mean square
        float max = 0; ///< of the samples' magnitudes
        float min = 0;
        bool operator==(const Energy&) const = default;
    };
    static float calculateAverageEnergy(std::span<const float> signal);
    static Energy calculateEnergy(std::span<const float> signal);
    /// Returns the loudness on a scale that is linear in decibels, from 0 for the reference or less to 1 for
    /// full scale. The default reference is -60 dB.
    static float calculateRelativeEnergy(std::span<const float> signal, std::optional<float> reference = {});
    /// Returns for each frame whether it is louder than the threshold.
    static std::vector<bool> calculateVoiceActivityInChunks(std::span<const float> signal,
                                                            std::size_t chunkCount,
                                                            std::size_t frameLengthSamples,
                                                            std::size_t frameOverlapSamples,
                                                            float energyThreshold);
    static std::vector<Range> calculateNonSilentChunks(std::span<const float> signal);
    /// Returns whether somebody spoke in the last `nextBufferInSeconds`. Leaves out the newest second, but
    /// examines at least one. `relativeEnergy` has one value for every 0.1 s.
    static bool isVoiceDetected(std::span<const float> relativeEnergy, float nextBufferInSeconds,
                                float silenceThreshold);

    struct Image {
        int width = 0;
        int height = 0;
        std::vector<std::uint32_t> pixels; ///< row by row; alpha in the highest byte, then red, green, blue
    };
    /// Turns each sample's bits into the colour of a pixel. Nothing if there are fewer samples than pixels.
    static std::optional<Image> createWaveformImage(std::span<const float> fromAudio, int width, int height);

    // Live recording of the microphone, in buffers of 0.1 s.

    static constexpr std::size_t minBufferLength = 1'600; ///< samples in a recorded buffer
    using AudioDevice = platform::AudioInputDevice;
    static std::vector<AudioDevice> getAudioDevices(); ///< empty if there is no sound server

    /// The energy of one recorded buffer, also relative to the quietest of the last 20.
    struct BufferEnergy : Energy {
        float rel = 0;
    };

    std::vector<float> audioSamples(std::size_t from) const override;
    std::size_t audioSampleCount() const override;
    void purgeAudioSamples(std::size_t keepingLast) override;
    std::vector<BufferEnergy> audioEnergy() const;
    std::vector<float> relativeEnergy() const override;
    int relativeEnergyWindow() const override;
    void setRelativeEnergyWindow(int buffers) override;
    /// Adds sound from elsewhere as if it had been recorded, whether or not a microphone is recording.
    void processBuffer(const std::vector<float>& buffer);
    /// Called with each buffer, in addition to the lists above. Replacing it ends a streaming recording's
    /// stream.
    SampleCallback audioBufferCallback() const;
    void setAudioBufferCallback(SampleCallback callback);
    /// A suppressed input is recorded as silence.
    void setInputSuppressed(bool suppressed);
    bool isInputSuppressed() const;

    /// Always true: this system refuses only when a recording starts.
    bool requestRecordPermission() override { return true; }
    /// Uses the default device if the given one is unknown. Throws AudioError if nothing can be recorded.
    void startRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) override;
    StreamReader<std::vector<float>>
    startStreamingRecordingLive(std::optional<DeviceId> inputDeviceID) override;
    void pauseRecording() override;
    void stopRecording() override;
    bool isRecordingLost() const override;
    void resumeRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) override;

private:
    struct Recorder;
    std::shared_ptr<Recorder> recorder_;
};

} // namespace auralex
