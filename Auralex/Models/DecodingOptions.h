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

/// A range of samples to transcribe.
struct SeekClip {
    std::int64_t start = 0;
    std::int64_t end = 0;
    bool operator==(const SeekClip&) const = default;
};

struct DecodingOptions {
    bool verbose = false; ///< log results, segments and timings
    DecodingTask task = DecodingTask::transcribe;
    std::optional<std::string> language; ///< a code; if absent, "en" unless it is detected
    float temperature = 0;
    float temperatureIncrementOnFallback = 0.2f;
    int temperatureFallbackCount = 5;              ///< retries per window
    int sampleLength = Constants::maxTokenContext; ///< maximum number of tokens sampled per window
    int topK = 5; ///< at temperatures above 0, draws one of this many likeliest tokens
    bool usePrefillPrompt = true;
    bool detectLanguage = !usePrefillPrompt;
    bool skipSpecialTokens = false;
    bool withoutTimestamps = false;
    bool wordTimestamps = false;
    std::optional<float> maxInitialTimestamp;  ///< seconds; has no effect
    std::optional<std::int64_t> maxWindowSeek; ///< samples
    /// The ranges to transcribe, as alternating start and end times in seconds. If the last end is missing,
    /// the range extends to the end of the audio; empty means everything.
    std::vector<float> clipTimestamps;
    float windowClipTime = 1;                     ///< seconds at the end of a clip in which no window begins
    std::optional<std::vector<int>> promptTokens; ///< earlier text, as context
    std::optional<std::vector<int>> prefixTokens; ///< forced beginning of each window's text
    bool suppressBlank = false;
    std::vector<int> suppressTokens;
    std::optional<float> compressionRatioThreshold = 2.4f;
    std::optional<float> logProbThreshold = -1.0f;
    std::optional<float> firstTokenLogProbThreshold = -1.5f;
    std::optional<float> noSpeechThreshold = 0.6f;
    int concurrentWorkerCount = 16; ///< audio arrays transcribed at once
    std::optional<ChunkingStrategy> chunkingStrategy;

    /// Returns the clips as sample positions, neither sorted nor checked against the length of the audio.
    std::vector<SeekClip> prepareSeekClips(std::int64_t contentFrames) const;
    bool operator==(const DecodingOptions&) const = default;

    /// All keys except those of optional fields must be present: there are no defaults.
    static DecodingOptions fromJson(const platform::Json& json);
    platform::Json toJson() const;
};

/// The verdict on a decoded window.
struct DecodingFallback {
    bool needsFallback = false; ///< decode it again, at the next temperature
    std::string fallbackReason; ///< the test that decided: "silence" or the name of a threshold

    /// Returns nothing if the window passes every test.
    static std::optional<DecodingFallback> judge(const DecodingOptions& options,
                                                 bool isFirstTokenLogProbTooLow, float noSpeechProb,
                                                 float compressionRatio, float avgLogProb);
    bool operator==(const DecodingFallback&) const = default;
};

} // namespace auralex
