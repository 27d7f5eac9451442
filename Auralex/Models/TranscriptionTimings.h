#pragma once

#include "Platform/Json/Json.h"

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace auralex {

/// Returns the time in seconds since 2001-01-01 00:00:00 UTC. Never runs backwards during the program's life,
/// so the difference of two is a valid duration.
double absoluteTime();

/// The time spent on a transcription. Durations are in seconds, `total…` are counts.
struct TranscriptionTimings {
    double pipelineStart = std::numeric_limits<double>::max(); ///< absoluteTime(); the maximum means not yet
    double firstTokenTime = std::numeric_limits<double>::max();
    double inputAudioSeconds = 0.001;
    double modelLoading = 0;
    double prewarmLoadTime = 0;
    double encoderLoadTime = 0;
    double decoderLoadTime = 0;
    double encoderSpecializationTime = 0;
    double decoderSpecializationTime = 0;
    double tokenizerLoadTime = 0;
    double audioLoading = 0;
    double audioProcessing = 0;
    double logmels = 0;
    double encoding = 0;
    double decodingInit = 0;
    double decodingLoop = 0;
    double decodingPredictions = 0;
    double decodingFiltering = 0;
    double decodingSampling = 0;
    double decodingFallback = 0;
    double decodingWindowing = 0;
    double decodingKvCaching = 0;
    double decodingWordTimestamps = 0;
    double decodingNonPrediction = 0;
    double totalAudioProcessingRuns = 0;
    double totalLogmelRuns = 0;
    double totalEncodingRuns = 0;
    double totalDecodingLoops = 0;
    double totalKVUpdateRuns = 0;
    double totalTimestampAlignmentRuns = 0;
    double totalDecodingFallbacks = 0;
    double totalDecodingWindows = 0;
    double fullPipeline = 0;

    double speedFactor() const { return inputAudioSeconds / fullPipeline; }
    double realTimeFactor() const { return fullPipeline / inputAudioSeconds; }
    double tokensPerSecond() const { return totalDecodingLoops / fullPipeline; }
    bool operator==(const TranscriptionTimings&) const = default;

    static TranscriptionTimings fromJson(const platform::Json& json);
    platform::Json toJson() const;
};

/// The progress of decoding one window.
struct TranscriptionProgress {
    TranscriptionTimings timings;
    std::string text;
    std::vector<int> tokens;
    std::optional<float> temperature;
    std::optional<float> avgLogprob;
    std::optional<float> compressionRatio;
    std::int64_t windowId = 0;
};

enum class TranscriptionState { convertingAudio, transcribing, finished };
std::string_view description(TranscriptionState state);

} // namespace auralex
