#pragma once

#include "Auralex/Models/Constants.h"
#include "Platform/Json/Json.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace auralex {

enum class DecodingTask { transcribe, translate };
std::string_view description(DecodingTask task);

enum class ChunkingStrategy { none, vad };
std::string_view description(ChunkingStrategy strategy);
std::optional<ChunkingStrategy> chunkingStrategy(std::string_view text);

/// A stretch of samples to be transcribed.
struct SeekClip {
    std::int64_t start = 0;
    std::int64_t end = 0;
    bool operator==(const SeekClip&) const = default;
};

/// How to decode.
struct DecodingOptions {
    bool verbose = false; ///< log results, segments and timings
    DecodingTask task = DecodingTask::transcribe;
    std::optional<std::string> language; ///< "en"; nothing: "en", unless it is detected
    float temperature = 0;
    float temperatureIncrementOnFallback = 0.2f;
    int temperatureFallbackCount = 5;              ///< further attempts after a window's first
    int sampleLength = Constants::maxTokenContext; ///< most tokens sampled in one window
    int topK = 5; ///< at temperatures above 0, one of so many likeliest tokens is drawn
    bool usePrefillPrompt = true;
    bool detectLanguage = !usePrefillPrompt;
    bool skipSpecialTokens = false;
    bool withoutTimestamps = false;
    bool wordTimestamps = false;
    std::optional<float> maxInitialTimestamp;  ///< seconds; only carried
    std::optional<std::int64_t> maxWindowSeek; ///< samples
    /// Starts and ends in seconds, in turn, of what is transcribed; an odd one runs to the end, none means
    /// all.
    std::vector<float> clipTimestamps;
    float windowClipTime = 1;                     ///< seconds at the end of a clip in which no window begins
    std::optional<std::vector<int>> promptTokens; ///< earlier text
    std::optional<std::vector<int>> prefixTokens; ///< what each window is made to begin with
    bool suppressBlank = false;
    std::vector<int> suppressTokens;
    std::optional<float> compressionRatioThreshold = 2.4f;
    std::optional<float> logProbThreshold = -1.0f;
    std::optional<float> firstTokenLogProbThreshold = -1.5f;
    std::optional<float> noSpeechThreshold = 0.6f;
    int concurrentWorkerCount = 16; ///< audio arrays transcribed at once
    std::optional<ChunkingStrategy> chunkingStrategy;

    /// The clips as sample positions, neither sorted nor checked against the audio's length.
    std::vector<SeekClip> prepareSeekClips(std::int64_t contentFrames) const;
    bool operator==(const DecodingOptions&) const = default;

    /// Every key but those of the optional fields must be there: no defaults are filled in.
    static DecodingOptions fromJson(const platform::Json& json);
    platform::Json toJson() const;
};

/// The judgement on a decoded window.
struct DecodingFallback {
    bool needsFallback = false; ///< decode it again, at the next temperature
    std::string fallbackReason; ///< the test that decided: "silence" or the name of a threshold

    /// Nothing when the window passes every test.
    static std::optional<DecodingFallback> judge(const DecodingOptions& options,
                                                 bool isFirstTokenLogProbTooLow, float noSpeechProb,
                                                 float compressionRatio, float avgLogProb);
    bool operator==(const DecodingFallback&) const = default;
};

} // namespace auralex
