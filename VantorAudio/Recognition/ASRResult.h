#pragma once

#include "VantorAudio/Recognition/ASRPerformanceMetrics.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace platform {
class Json;
}

namespace vantor {

/// One recognised token. Times are in seconds.
struct TokenTiming {
    std::string token; ///< its text in the vocabulary; a leading "▁" or space starts a word
    int tokenId = 0;
    double startTime = 0;
    double endTime = 0;
    float confidence = 0; ///< 0 to 1

    static TokenTiming fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const TokenTiming&) const = default;
};

/// One recognised word. Times are in seconds.
struct WordTiming {
    std::string word;
    double startTime = 0;
    double endTime = 0;

    static WordTiming fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const WordTiming&) const = default;
};

/// A word and the indices of its tokens in the list that it was joined from.
struct WordWithTokens {
    WordTiming timing;
    std::vector<int> tokens;
};
/// Joins tokens into words: "▁new" and "er" become "newer". Skips empty tokens, "<blank>" and "<pad>".
std::vector<WordWithTokens> joinTokensIntoWords(std::span<const TokenTiming> tokens);
std::vector<WordTiming> buildWordTimings(std::span<const TokenTiming> tokens);

/// The decision whether a term of the user's vocabulary should replace a word of the transcript. The scores
/// tell how well each of them fits the sound. The term's score includes a bonus.
struct RescoringResult {
    std::string originalWord;
    float originalScore = 0;
    std::optional<std::string> replacementWord;
    std::optional<float> replacementScore;
    bool shouldReplace = false;
    std::string reason;

    static RescoringResult fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const RescoringResult&) const = default;
};

/// The transcription of a recording.
struct ASRResult {
    std::string text;
    float confidence = 0;      ///< from ASRConstants::minConfidence to 1
    double duration = 0;       ///< seconds of sound
    double processingTime = 0; ///< seconds
    std::optional<std::vector<TokenTiming>> tokenTimings = {};
    std::optional<ASRPerformanceMetrics> performanceMetrics = {};
    /// The terms of the user's vocabulary that were heard.
    std::optional<std::vector<std::string>> ctcDetectedTerms = {};
    /// The terms that were put into the text.
    std::optional<std::vector<std::string>> ctcAppliedTerms = {};
    /// The replacements of words with these terms.
    std::optional<std::vector<RescoringResult>> ctcReplacements = {};

    /// Returns the speed as a multiple of real time.
    float rtfx() const { return float(duration) / float(processingTime); }
    /// Returns a copy with another text and with the vocabulary terms that led to it.
    ASRResult withRescoring(std::string text, std::optional<std::vector<std::string>> detected,
                            std::optional<std::vector<std::string>> applied,
                            std::optional<std::vector<RescoringResult>> replacements) const;

    static ASRResult fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const ASRResult&) const = default;
};

} // namespace vantor
