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

/// Whether long audio is cut into chunks. With `vad` (voice activity detection), it is cut at silences.
enum class ChunkingStrategy { none, vad };
std::string_view description(ChunkingStrategy strategy);
std::optional<ChunkingStrategy> chunkingStrategy(std::string_view text);

/// A part of the audio to transcribe: the samples from `start` up to, but not including, `end`.
struct AudioClip {
    std::int64_t start = 0;
    std::int64_t end = 0;
    bool operator==(const AudioClip&) const = default;
};

/// Settings for a transcription. The audio is decoded in windows, usually of 30 s. The text is predicted in
/// tokens, which are words or parts of words.
struct DecodingOptions {
    bool verbose = false; ///< log results, segments and timings
    DecodingTask task = DecodingTask::transcribe;
    std::optional<std::string> language; ///< a code; by default "en" or the detected one
    float temperature = 0;               ///< 0 chooses the likeliest tokens; higher values are more random
    float temperatureIncrementOnFallback = 0.2f;   ///< added each time that a window is decoded again
    int temperatureFallbackCount = 5;              ///< how often a window may be decoded again
    int sampleLength = Constants::maxTokenContext; ///< most tokens in a window's text; not audio samples
    /// At temperatures above 0, each token is drawn from this many of the likeliest ones.
    int topK = 5;
    /// Whether the text of each window begins with tokens that tell the decoder the language and the task.
    bool usePrefillPrompt = true;
    /// Whether the language is detected if `language` is absent. If not, `usePrefillPrompt` tells the decoder
    /// that it is English.
    bool detectLanguage = !usePrefillPrompt;
    bool skipSpecialTokens = false;            ///< whether the texts of segments omit tokens such as <|en|>
    bool withoutTimestamps = false;            ///< whether the text has no times
    bool wordTimestamps = false;               ///< whether to determine the times of words
    std::optional<float> maxInitialTimestamp;  ///< has no effect; kept for compatibility
    std::optional<std::int64_t> maxWindowSeek; ///< most samples from one window's start to the next one's
    /// The ranges to transcribe, as alternating start and end times in seconds: {5, 10, 20} means from 5 s to
    /// 10 s and from 20 s to the end. Empty means everything.
    std::vector<float> clipTimestamps;
    float windowClipTime = 1; ///< the rest of a range isn't decoded if it is at most this long, in seconds
    // The next two have an effect only with `usePrefillPrompt`.
    std::optional<std::vector<int>> promptTokens; ///< earlier text, as context
    std::optional<std::vector<int>> prefixTokens; ///< the beginning of each window's text
    bool suppressBlank = false;                   ///< whether the first token must not be " " or the end
    std::vector<int> suppressTokens;              ///< text tokens that the decoder must not choose
    /// Limits for the quality of a window's text, used by DecodingFallback::judge. An absent limit isn't
    /// applied. Log probabilities are negative; those near 0 are good.
    std::optional<float> compressionRatioThreshold = 2.4f; ///< exceeded if the text repeats itself
    std::optional<float> logProbThreshold = -1.0f;         ///< for the average of all tokens
    std::optional<float> firstTokenLogProbThreshold = -1.5f;
    std::optional<float> noSpeechThreshold = 0.6f; ///< probability above which a window is silent
    int concurrentWorkerCount = 16;                ///< how many audio arrays to transcribe at once
    std::optional<ChunkingStrategy> chunkingStrategy;

    /// Converts `clipTimestamps` to ranges of samples, in the same order. If the last end is missing, it is
    /// `audioLength`, the number of samples in the audio. Times beyond the end of the audio aren't corrected.
    std::vector<AudioClip> prepareSeekClips(std::int64_t audioLength) const;
    bool operator==(const DecodingOptions&) const = default;

    /// Reads options from JSON. Only optional fields may be missing. Throws platform::JsonError.
    static DecodingOptions fromJson(const platform::Json& json);
    platform::Json toJson() const;
};

/// Tells which quality test the text of a window has failed. Usually, the window is then decoded again, which
/// is called a fallback.
struct DecodingFallback {
    bool needsFallback = false; ///< whether to decode again, at the next temperature; not if there is silence
    std::string fallbackReason; ///< the failed test: "silence" or the name of a threshold

    /// Tests a window's text against the limits in the options. Returns nothing if it passes all tests.
    static std::optional<DecodingFallback> judge(const DecodingOptions& options,
                                                 bool isFirstTokenLogProbTooLow, float noSpeechProb,
                                                 float compressionRatio, float avgLogProb);
    bool operator==(const DecodingFallback&) const = default;
};

} // namespace auralex
