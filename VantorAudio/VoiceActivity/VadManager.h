#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Error.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/VoiceActivity/VadSegmentation.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace vantor {

class VadError : public platform::Error {
public:
    enum class Case { modelProcessingFailed, modelLoadingFailed, invalidConfiguration };
    explicit VadError(Case kind, const std::string& detail = "");
    Case kind;
};

struct VadConfig {
    float defaultThreshold = 0.85f; ///< a chunk counts as speech from this probability on
    platform::MLComputeUnits computeUnits = platform::MLComputeUnits::cpuAndNeuralEngine;
};

/// The detector's state between chunks. A recording starts with a default-constructed state.
struct VadState {
    static constexpr std::size_t contextLength = 64; ///< samples

    /// What the neural network remembers of the previous chunks.
    std::vector<float> hiddenState = std::vector<float>(128), cellState = std::vector<float>(128);
    std::vector<float> context = std::vector<float>(contextLength); ///< last samples of the previous chunk
    bool operator==(const VadState&) const = default;
};

struct VadResult {
    float probability = 0;
    bool isVoiceActive = false;
    double processingTime = 0; ///< seconds
    VadState outputState;      ///< for the next chunk
};

struct VadStreamEvent {
    enum class Kind { speechStart, speechEnd };
    Kind kind = Kind::speechStart;
    std::int64_t sampleIndex = 0; ///< position in the stream
    std::optional<double> time;   ///< position in seconds, if a `timeResolution` was given

    bool isStart() const { return kind == Kind::speechStart; }
    bool isEnd() const { return kind == Kind::speechEnd; }
    bool operator==(const VadStreamEvent&) const = default;
};

/// The state of a live stream. A stream starts with a default-constructed state.
struct VadStreamState {
    VadState modelState;
    bool triggered = false; ///< somebody is speaking
    /// Set during a pause in the speech: the end of its first silent chunk. The speech has ended if the
    /// silence lasts for VadSegmentationConfig::minSilenceDuration from there on.
    std::optional<std::int64_t> tempEndSample;
    std::int64_t processedSamples = 0;
};

struct VadStreamResult {
    VadStreamState state; ///< for the next chunk
    std::optional<VadStreamEvent> event;
    float probability = 0;
};

/// Detects speech, live or in a recording, in chunks of 256 ms. This is called voice activity detection
/// (VAD). Sound is 16 kHz mono.
///
///     VadManager detector;
///     for (const VadSegment& speech : detector.segmentSpeech(samples)) …
///
/// Any number of streams and threads can share a detector, because the caller keeps the states. Throws
/// VadError, and platform::CancellationError between chunks.
class VadManager {
public:
    static constexpr int sampleRate = 16000;
    static constexpr std::int64_t chunkSize = 4096; ///< samples

    /// Downloads the model if necessary, to the folder "Models" in `modelDirectory` or, by default, to the
    /// folder of all VantorAudio's models. Also throws like ModelHub.
    explicit VadManager(const VadConfig& config = {},
                        const std::optional<platform::Path>& modelDirectory = {},
                        const ProgressHandler& progressHandler = {});
    /// Uses a model that is already loaded.
    VadManager(const VadConfig& config, platform::MLModel vadModel);

    const VadConfig& config() const { return config_; }

    /// Processes one chunk. Pads a shorter one with its last sample, and ignores the end of a longer one.
    VadResult processChunk(std::span<const float> chunk, const VadState& inputState = {}) const;
    /// Processes a whole recording, and returns one result per chunk.
    std::vector<VadResult> process(std::span<const float> samples) const;
    /// Accepts any format. Also throws like AudioConverter.
    std::vector<VadResult> process(const platform::Path& file) const;
    std::vector<VadResult> process(const platform::AVAudioPCMBuffer& buffer) const;

    /// Finds the stretches of speech in a recording. The second function does so with the results of
    /// `process`, where `totalSamples` is the length of the recording.
    std::vector<VadSegment> segmentSpeech(std::span<const float> samples,
                                          const VadSegmentationConfig& segmentation = {}) const;
    std::vector<VadSegment> segmentSpeech(const std::vector<VadResult>& results, std::int64_t totalSamples,
                                          const VadSegmentationConfig& segmentation = {}) const;
    /// Returns the samples of each stretch of speech.
    std::vector<std::vector<float>> segmentSpeechAudio(std::span<const float> samples,
                                                       const VadSegmentationConfig& segmentation = {}) const;

    /// Processes the next chunk of a live stream. If it shows that speech has started or ended, the result
    /// contains an event. The end of the stream causes none.
    ///
    /// The chunk must have `chunkSize` samples, because speech may be missed in shorter ones. An AudioStream
    /// with chunks of 0.256 s can collect them from a microphone. With `timeResolution`, an event also has a
    /// time in seconds, rounded to this number of decimal places.
    VadStreamResult processStreamingChunk(std::span<const float> chunk, const VadStreamState& state,
                                          const VadSegmentationConfig& segmentation = {},
                                          std::optional<int> timeResolution = {}) const;

private:
    const VadConfig config_;
    const platform::MLModel model_;
};

} // namespace vantor
