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

/// One token that a recogniser heard. Times are seconds.
struct TokenTiming {
    std::string token; ///< its piece of the vocabulary; "▁" or a space in front starts a word
    int tokenId = 0;
    double startTime = 0;
    double endTime = 0;
    float confidence = 0; ///< 0 to 1

    static TokenTiming fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const TokenTiming&) const = default;
};

struct WordTiming {
    std::string word;
    double startTime = 0;
    double endTime = 0;

    static WordTiming fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const WordTiming&) const = default;
};

/// A word and the places of its tokens in their list.
struct WordOfTokens {
    WordTiming timing;
    std::vector<int> tokens;
};
/// Joins tokens into words, in their order. Empty ones, "<blank>" and "<pad>" are passed over.
std::vector<WordOfTokens> wordsOfTokens(std::span<const TokenTiming> tokens);
std::vector<WordTiming> buildWordTimings(std::span<const TokenTiming> tokens);

/// Whether a word of a transcript gave way to a term of the user's vocabulary, and why.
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

/// What a recogniser made of a recording.
struct ASRResult {
    std::string text;
    float confidence = 0;      ///< 0.1 to 1
    double duration = 0;       ///< seconds of sound
    double processingTime = 0; ///< seconds
    std::optional<std::vector<TokenTiming>> tokenTimings = {};
    std::optional<ASRPerformanceMetrics> performanceMetrics = {};
    /// Terms of the user's vocabulary that were heard, those that were put into the text, and every decision.
    std::optional<std::vector<std::string>> ctcDetectedTerms = {};
    std::optional<std::vector<std::string>> ctcAppliedTerms = {};
    std::optional<std::vector<RescoringResult>> ctcReplacements = {};

    /// How many times faster than the sound plays.
    float rtfx() const { return float(duration) / float(processingTime); }
    /// The same result with another text and what the user's vocabulary had to do with it.
    ASRResult withRescoring(std::string text, std::optional<std::vector<std::string>> detected,
                            std::optional<std::vector<std::string>> applied,
                            std::optional<std::vector<RescoringResult>> replacements) const;

    static ASRResult fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const ASRResult&) const = default;
};

} // namespace vantor
