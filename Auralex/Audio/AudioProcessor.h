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

/// A piece of a sound file that is transcribed while the rest is still being read.
struct IncrementalFileChunk {
    AudioChunk audioChunk;
    /// Must be called when the piece has been used, so that another one can be read.
    std::function<void()> completionSignal;
};

/// Loads sound files, cuts windows out of samples, measures their loudness and records the microphone.
/// Thread-safe, except that a recording's callback must not start, pause or stop recordings.
class AudioProcessor : public AudioProcessing {
public:
    using ChannelMode = AudioInputOptions::ChannelMode;
    using Range = VoiceActivityDetector::Range;

    AudioProcessor();
    ~AudioProcessor() override; ///< stops recording

    // Loading sound files, in every format that the machine can decode.

    /// Loads a file as 16 kHz mono samples. `startTime` and `endTime`, in seconds, select a part of it.
    /// Throws WhisperError, AudioError and CancellationError.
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
    /// Returns a stream that reads a file in pieces, ahead of their transcription. Each piece has at most
    /// `maxChunkLength` samples. The file is cut at silences, which `vad` detects (by default, an EnergyVAD).
    ///
    /// Throws WhisperError if an argument is invalid or the file doesn't exist. If a later step fails, the
    /// stream ends with the exception.
    static StreamReader<IncrementalFileChunk>
    loadFileIncrementally(const platform::Path& fromPath, const ChannelMode& channelMode,
                          double chunkDurationSeconds, int maxBufferedChunks, std::int64_t maxChunkLength,
                          std::shared_ptr<const VoiceActivityDetector> vad = nullptr);

    /// Mixes the selected channels into one. Its peak is that of the loudest channel.
    static std::vector<float> convertToMono(const platform::AVAudioPCMBuffer& buffer,
                                            const ChannelMode& mode);
    /// Appends `frameCount` frames of another buffer, or as many as fit. Returns false, and changes nothing,
    /// if the formats differ or the other buffer has too few frames.
    static bool appendContents(platform::AVAudioPCMBuffer& to, const platform::AVAudioPCMBuffer& of,
                               std::size_t startingFrame, std::size_t frameCount);

    // Cutting windows out of audio, and measuring loudness. "Energy" is the root mean square of the samples.

    /// Does the same as `padOrTrim`. Invalid samples, such as NaN, become 0.
    static std::optional<platform::MLMultiArray> padOrTrimAudio(std::span<const float> fromArray,
                                                                std::int64_t startAt, std::int64_t toLength);
    std::optional<AudioProcessorOutputType> padOrTrim(std::span<const float> fromArray, std::int64_t startAt,
                                                      std::int64_t toLength) override;

    struct Energy {
        float avg = 0; ///< root mean square
        float max = 0; ///< greatest magnitude of a sample
        float min = 0; ///< smallest magnitude of a sample
        bool operator==(const Energy&) const = default;
    };
    static float calculateAverageEnergy(std::span<const float> signal);
    static Energy calculateEnergy(std::span<const float> signal);
    /// Returns the loudness as a number from 0 to 1, linear in decibels. 0 means as quiet as the reference or
    /// quieter, and 1 means full scale. The default reference is -60 dB.
    static float calculateRelativeEnergy(std::span<const float> signal, std::optional<float> reference = {});
    /// Returns for each of the `chunkCount` frames whether its energy exceeds the threshold. A new frame
    /// begins every `frameLengthSamples`, and each one reaches `frameOverlapSamples` into the next.
    static std::vector<bool> calculateVoiceActivityInChunks(std::span<const float> signal,
                                                            std::size_t chunkCount,
                                                            std::size_t frameLengthSamples,
                                                            std::size_t frameOverlapSamples,
                                                            float energyThreshold);
    /// Returns the loud stretches of the signal, as found by an EnergyVAD.
    static std::vector<Range> calculateNonSilentChunks(std::span<const float> signal);
    /// Returns whether somebody spoke in the last `nextBufferInSeconds`: whether a value exceeds the
    /// threshold. `relativeEnergy` has one value for every 0.1 s. The newest second is left out, but at least
    /// one second is examined.
    static bool isVoiceDetected(std::span<const float> relativeEnergy, float nextBufferInSeconds,
                                float silenceThreshold);

    struct Image {
        int width = 0;
        int height = 0;
        std::vector<std::uint32_t> pixels; ///< row by row; alpha in the highest byte, then red, green, blue
    };
    /// Turns the bits of each sample into the colour of one pixel. Returns nothing for too few samples.
    static std::optional<Image> createWaveformImage(std::span<const float> fromAudio, int width, int height);

    // Live recording of the microphone, in buffers of 0.1 s.

    static constexpr std::size_t minBufferLength = 1'600; ///< samples in a recorded buffer: 0.1 s
    using AudioDevice = platform::AudioInputDevice;
    static std::vector<AudioDevice> getAudioDevices(); ///< empty if there is no sound server

    /// The energy of one recorded buffer. `rel` is its loudness from 0 to 1, relative to the quietest of the
    /// previous 20 buffers.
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
    /// Returns the function that receives each recorded buffer. Replacing it ends the stream of
    /// `startStreamingRecordingLive`.
    SampleCallback audioBufferCallback() const;
    void setAudioBufferCallback(SampleCallback callback);
    /// While the input is suppressed, silence is recorded instead.
    void setInputSuppressed(bool suppressed);
    bool isInputSuppressed() const;

    /// Returns true, because this system doesn't ask in advance: starting the recording may still fail.
    bool requestRecordPermission() override { return true; }
    /// Uses the default device if the given one is unknown. Throws AudioError if nothing can be recorded.
    void startRecordingLive(std::optional<DeviceId> inputDeviceID, SampleCallback callback) override;
    /// If nothing can be recorded, the stream ends with the AudioError.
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
