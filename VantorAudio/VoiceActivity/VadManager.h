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
    float defaultThreshold = 0.85f; ///< a chunk of this probability of speech or more is voiced
    platform::MLComputeUnits computeUnits = platform::MLComputeUnits::cpuAndNeuralEngine;
};

/// What the detector remembers from one chunk to the next. A default one begins a recording.
struct VadState {
    static constexpr std::size_t contextLength = 64;

    std::vector<float> hiddenState = std::vector<float>(128), cellState = std::vector<float>(128);
    std::vector<float> context = std::vector<float>(contextLength); ///< the last samples of the chunk before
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
    std::int64_t sampleIndex = 0; ///< in the stream
    std::optional<double> time;   ///< seconds, if asked for

    bool isStart() const { return kind == Kind::speechStart; }
    bool isEnd() const { return kind == Kind::speechEnd; }
    bool operator==(const VadStreamEvent&) const = default;
};

/// Where a live stream stands. A default one begins it.
struct VadStreamState {
    VadState modelState;
    bool triggered = false;                    ///< somebody speaks
    std::optional<std::int64_t> tempEndSample; ///< where speech may have ended
    std::int64_t processedSamples = 0;
};

struct VadStreamResult {
    VadStreamState state; ///< for the next chunk
    std::optional<VadStreamEvent> event;
    float probability = 0;
};

/// Tells speech from everything else, 256 ms at a time, live or in a recording. Sound is 16 kHz mono.
///
///     VadManager detector;
///     for (const VadSegment& speech : detector.segmentSpeech(samples)) …
///
/// It keeps nothing between calls: states are the caller's, so any number of streams and threads may share
/// it. Throws VadError, and platform::CancellationError between chunks.
class VadManager {
public:
    static constexpr int sampleRate = 16000;
    static constexpr std::int64_t chunkSize = 4096;

    /// Fetches the model if need be. `modelDirectory` holds the folder "Models"; by default the toolkit's
    /// own. Throws as ModelHub does, too.
    explicit VadManager(const VadConfig& config = {},
                        const std::optional<platform::Path>& modelDirectory = {},
                        const ProgressHandler& progressHandler = {});
    VadManager(const VadConfig& config, platform::MLModel vadModel);

    const VadConfig& config() const { return config_; }

    /// A shorter chunk goes on with its last sample, of a longer one the beginning counts.
    VadResult processChunk(std::span<const float> chunk, const VadState& inputState = {}) const;
    /// One result for each chunk.
    std::vector<VadResult> process(std::span<const float> samples) const;
    /// Any format; throws as AudioConverter does, too.
    std::vector<VadResult> process(const platform::Path& file) const;
    std::vector<VadResult> process(const platform::AVAudioPCMBuffer& buffer) const;

    std::vector<VadSegment> segmentSpeech(std::span<const float> samples,
                                          const VadSegmentationConfig& config = {}) const;
    std::vector<VadSegment> segmentSpeech(const std::vector<VadResult>& results, std::int64_t totalSamples,
                                          const VadSegmentationConfig& config = {}) const;
    /// The sound of each stretch of speech.
    std::vector<std::vector<float>> segmentSpeechAudio(std::span<const float> samples,
                                                       const VadSegmentationConfig& config = {}) const;

    /// One chunk of a live stream, and what begins or ends with it. It must have `chunkSize` samples: in
    /// shorter ones no speech is heard. AudioStream with chunks of 0.256 s gathers what a microphone gives.
    /// With `timeResolution`, events tell their time, rounded to so many decimal places. A stream that just
    /// ends has no last event.
    VadStreamResult processStreamingChunk(std::span<const float> chunk, const VadStreamState& state,
                                          const VadSegmentationConfig& config = {},
                                          std::optional<int> timeResolution = {}) const;

private:
    const VadConfig config_;
    const platform::MLModel model_;
};

} // namespace vantor
