#pragma once

#include "Platform/Json/Json.h"

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace auralex {

/// Returns the time in seconds since 2001-01-01 00:00:00 UTC, as it is written in the timings of results. It
/// never goes back while the program runs, so the difference between two times is a valid duration.
double absoluteTime();

/// How long the steps of a transcription took, in seconds. Fields named `total…` are counts.
struct TranscriptionTimings {
    /// Points in time, from absoluteTime(). They have the greatest possible value until they are known.
    double pipelineStart = std::numeric_limits<double>::max();
    double firstTokenTime = std::numeric_limits<double>::max();
    double inputAudioSeconds = 0.001; ///< not 0, because `realTimeFactor` divides by it
    // How long it took to load the models, in total and for each one but the feature extractor. Prewarming,
    // also called specialization, first tests whether the models can be loaded. It takes `prewarmLoadTime` in
    // total.
    double modelLoading = 0;
    double prewarmLoadTime = 0;
    double encoderLoadTime = 0;
    double decoderLoadTime = 0;
    double encoderSpecializationTime = 0;
    double decoderSpecializationTime = 0;
    double tokenizerLoadTime = 0;
    // How long each step took in total.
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
    double decodingNonPrediction = 0; ///< all of the decoder's work except running the neural network
    // How often each step ran. The decoder runs once for each token, including those of the prompt.
    double totalAudioProcessingRuns = 0;
    double totalLogmelRuns = 0;
    double totalEncodingRuns = 0;
    double totalDecodingLoops = 0;
    double totalKVUpdateRuns = 0;
    double totalTimestampAlignmentRuns = 0;
    /// Despite the name, the index (from 0) of the last rejected attempt in the latest window that had any.
    double totalDecodingFallbacks = 0;
    double totalDecodingWindows = 0; ///< without silent windows
    double fullPipeline = 0;         ///< duration of the whole transcription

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
    /// Tells which part of the audio is being decoded. If several arrays or chunks are transcribed at once,
    /// this is the index of the array or chunk. Otherwise, it is the index of the window, but too low after
    /// windows that were silent or decoded several times.
    std::int64_t windowId = 0;
};

enum class TranscriptionState { convertingAudio, transcribing, finished };
std::string_view description(TranscriptionState state);

} // namespace auralex
