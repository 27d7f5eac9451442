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
    std::function<void()> completionSignal; ///< to be called when done with it: another one may be read
};

/// The engine's ears: loads sound files, cuts windows out of samples, measures how loud they are and records
/// the microphone. Any thread may use it, but for a recording's own callback, which must not stop or start
/// recordings.
class AudioProcessor : public AudioProcessing {
public:
    using ChannelMode = AudioInputOptions::ChannelMode;
    using Range = VoiceActivityDetector::Range;

    AudioProcessor();
    ~AudioProcessor() override; ///< stops recording

    // Sound files, of every kind that the machine can decode, as samples.

    /// The file, or its part between two times in seconds. Throws WhisperError and AudioError.
    static std::vector<float> loadAudioAsFloatArray(const platform::Path& fromPath,
                                                    const ChannelMode& channelMode = {}, double startTime = 0,
                                                    std::optional<double> endTime = std::nullopt);
    /// Several files at once; one outcome a file, in their order.
    static std::vector<Outcome<std::vector<float>>> loadAudio(const std::vector<platform::Path>& fromPaths,
                                                              const ChannelMode& channelMode = {});
    /// One file as a buffer, for everything that takes one.
    static platform::AVAudioPCMBuffer loadAudio(const platform::Path& fromPath,
                                                const ChannelMode& channelMode = {}, double startTime = 0,
                                                std::optional<double> endTime = std::nullopt);
    /// Reads ahead while earlier pieces are transcribed; cuts at silences, into pieces that fit a window.
    /// Throws WhisperError when the arguments make no sense or there is no file; what fails later ends the
    /// stream. Without a detector, an EnergyVAD.
    static StreamReader<IncrementalFileChunk>
    loadFileIncrementally(const platform::Path& fromPath, const ChannelMode& channelMode,
                          double chunkDurationSeconds, int maxBufferedChunks, std::int64_t maxChunkLength,
                          std::shared_ptr<const VoiceActivityDetector> vad = nullptr);

    /// Of several channels, one as loud as the loudest.
    static std::vector<float> convertToMono(const platform::AVAudioPCMBuffer& buffer,
                                            const ChannelMode& mode);
    /// Appends frames of another buffer, as many as there is room for. False, and nothing happens, when their
    /// formats differ or there are no such frames.
    static bool appendContents(platform::AVAudioPCMBuffer& to, const platform::AVAudioPCMBuffer& of,
                               std::size_t startingFrame, std::size_t frameCount);

    // Windows, and how loud they are. Energy is the root mean square of samples.

    /// What is no sound in the samples becomes silence.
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
    /// From 0, as quiet as the reference or quieter, to 1, full scale, in even steps of decibels. Without a
    /// reference, from -60 dB.
    static float calculateRelativeEnergy(std::span<const float> signal, std::optional<float> reference = {});
    /// Which frames are louder than the threshold.
    static std::vector<bool> calculateVoiceActivityInChunks(std::span<const float> signal,
                                                            std::size_t chunkCount,
                                                            std::size_t frameLengthSamples,
                                                            std::size_t frameOverlapSamples,
                                                            float energyThreshold);
    static std::vector<Range> calculateNonSilentChunks(std::span<const float> signal);
    /// Whether somebody spoke in the last so many seconds, the newest second left out if there are more than
    /// two. One relative energy for every 0.1 s.
    static bool isVoiceDetected(std::span<const float> relativeEnergy, float nextBufferInSeconds,
                                float silenceThreshold);

    struct Image {
        int width = 0;
        int height = 0;
        std::vector<std::uint32_t> pixels; ///< row by row; alpha in the highest byte, then red, green, blue
    };
    /// The samples' bits as colours, one pixel a sample. Nothing when there are fewer samples than pixels.
    static std::optional<Image> createWaveformImage(std::span<const float> fromAudio, int width, int height);

    // Live recording: every 0.1 s of the microphone as samples.

    static constexpr std::size_t minBufferLength = 1'600; ///< samples in a recorded buffer
    using AudioDevice = platform::AudioInputDevice;
    static std::vector<AudioDevice> getAudioDevices(); ///< none when there is no sound server

    /// What one recorded buffer was like: its energy, also relative to the quietest of the last 20.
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
    /// Takes sound of another origin for recorded, whether a microphone records or not.
    void processBuffer(const std::vector<float>& buffer);
    /// Who gets each buffer, besides the lists above. Another one ends the stream of a streaming recording.
    SampleCallback audioBufferCallback() const;
    void setAudioBufferCallback(SampleCallback callback);
    /// A suppressed input goes on as silence.
    void setInputSuppressed(bool suppressed);
    bool isInputSuppressed() const;

    /// True: this system refuses only when a recording starts.
    bool requestRecordPermission() override { return true; }
    /// An unknown device gives way to the user's default. Throws AudioError when nothing can be recorded.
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
