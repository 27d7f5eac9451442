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

/// A part of a sound file that is transcribed while the rest is still being read.
struct IncrementalFileChunk {
    AudioChunk audioChunk;
    /// Must be called when the chunk has been transcribed, so that another one can be delivered.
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
    /// Does the same as `loadAudioAsFloatArray`, but returns the samples in a buffer.
    static platform::AVAudioPCMBuffer loadAudio(const platform::Path& fromPath,
                                                const ChannelMode& channelMode = {}, double startTime = 0,
                                                std::optional<double> endTime = std::nullopt);
    /// Returns a file's sound as a stream of chunks, each with at most `maxChunkLength` samples. Despite its
    /// name, `chunkDurationSeconds` is how much sound is read from the file at a time, before it is cut into
    /// chunks. The cuts are at silences, which `vad` detects (by default, an EnergyVAD). No more chunks are
    /// delivered while `maxBufferedChunks` of them haven't been transcribed yet.
    ///
    /// Throws WhisperError if an argument is invalid or the file doesn't exist. If a later step fails, the
    /// stream ends with the exception.
    static StreamReader<IncrementalFileChunk>
    loadFileIncrementally(const platform::Path& fromPath, const ChannelMode& channelMode,
                          double chunkDurationSeconds, int maxBufferedChunks, std::int64_t maxChunkLength,
                          std::shared_ptr<const VoiceActivityDetector> vad = nullptr);

    /// Mixes the selected channels into one, whose peak is as high as that of the loudest channel.
    static std::vector<float> convertToMono(const platform::AVAudioPCMBuffer& buffer,
                                            const ChannelMode& mode);
    /// Appends `frameCount` frames of `source` to `target`, or as many as fit. Returns false, and changes
    /// nothing, if the formats differ or `source` has too few frames.
    static bool appendContents(platform::AVAudioPCMBuffer& target, const platform::AVAudioPCMBuffer& source,
                               std::size_t startingFrame, std::size_t frameCount);

    // Cutting windows out of audio, and measuring loudness. "Energy" is the root mean square of the samples.

    /// Does the work of `padOrTrim`, but needs no object. Invalid samples, such as NaN, become 0.
    static std::optional<platform::MLMultiArray> padOrTrimAudio(std::span<const float> fromArray,
                                                                std::int64_t startAt, std::int64_t toLength);
    std::optional<AudioProcessorOutputType> padOrTrim(std::span<const float> fromArray, std::int64_t startAt,
                                                      std::int64_t toLength) override;

    struct Energy {
        float avg = 0; ///< root mean square, not the average
        float max = 0; ///< greatest magnitude of a sample
        float min = 0; ///< smallest magnitude of a sample
        bool operator==(const Energy&) const = default;
    };
    static float calculateAverageEnergy(std::span<const float> signal);
    static Energy calculateEnergy(std::span<const float> signal);
    /// Returns the loudness as a number from 0 to 1, linear in decibels. 0 means as quiet as the reference or
    /// quieter, and 1 means full scale. The reference is an amplitude, by default 0.001 (-60 dB).
    static float calculateRelativeEnergy(std::span<const float> signal, std::optional<float> reference = {});
    /// Cuts the signal into `frameCount` frames, and returns for each frame whether its energy exceeds the
    /// threshold. A new frame begins every `frameLengthSamples`. Each frame also includes the first
    /// `frameOverlapSamples` of the next one.
    static std::vector<bool> calculateVoiceActivityInChunks(std::span<const float> signal,
                                                            std::size_t frameCount,
                                                            std::size_t frameLengthSamples,
                                                            std::size_t frameOverlapSamples,
                                                            float energyThreshold);
    /// Returns the loud stretches of the signal, as found by an EnergyVAD.
    static std::vector<Range> calculateNonSilentChunks(std::span<const float> signal);
    /// Returns whether somebody has spoken in the last `newSeconds`. `relativeEnergy` has one value for every
    /// 0.1 s, and a value above the threshold means a voice. Of these seconds, the last one is left to the
    /// next call, but at least one is examined.
    static bool isVoiceDetected(std::span<const float> relativeEnergy, float newSeconds,
                                float silenceThreshold);

    struct Image {
        int width = 0;
        int height = 0;
        std::vector<std::uint32_t> pixels; ///< row by row; alpha in the highest byte, then red, green, blue
    };
    /// Returns an image that stores samples instead of colours: each pixel has the 32 bits of one sample.
    /// Despite the function's name, it shows no waveform. Returns nothing if there are fewer samples than
    /// pixels.
    static std::optional<Image> createWaveformImage(std::span<const float> fromAudio, int width, int height);

    // Live recording of the microphone, in buffers of 0.1 s.

    static constexpr std::size_t minBufferLength = 1'600; ///< samples in 0.1 s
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
    int relativeEnergyWindow() const override; ///< buffers per message in the debug log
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
