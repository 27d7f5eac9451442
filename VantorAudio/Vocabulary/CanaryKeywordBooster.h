#pragma once

#include "VantorAudio/Vocabulary/CtcKeywordSpotter.h"
#include "VantorAudio/Vocabulary/CtcTokenizer.h"

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Puts a user's terms into the transcript of a recogniser without timestamps: a term heard in the audio
/// replaces the words that look most like it. Immutable, so thread-safe.
class CanaryKeywordBooster {
public:
    struct Settings {
        float minScore = 0;          ///< for a term to count as heard: mean log probability per token
        float minSimilarity = 0;     ///< for words to be replaced, 0 to 1
        float maxSimilarity = 0.97f; ///< from here on, the words already are the term
        bool insertOnMiss = false;   ///< inserts a term without such words where it was heard
        float insertScoreFloor = 0;  ///< minimum score for inserting
    };
    CanaryKeywordBooster(CtcKeywordSpotter spotter, CtcTokenizer tokenizer, const Settings& settings)
        : spotter_(std::move(spotter)), tokenizer_(std::move(tokenizer)), settings_(settings) {}
    /// Loads the small CTC model from the toolkit's own cache, downloading it if it is missing. Throws what
    /// CtcModels and CtcTokenizer throw.
    static CanaryKeywordBooster load(const Settings& settings);

    struct Result {
        std::string text;
        std::vector<std::string> detected; ///< terms that were heard, sorted
        std::vector<std::string> applied;  ///< those put into the text, in this order
        bool operator==(const Result&) const = default;
    };
    /// Takes the complete audio of the transcript, 16 kHz mono. Throws what the spotter throws.
    Result boost(const std::string& transcript, std::span<const float> audioSamples,
                 CustomVocabularyContext vocabulary) const;

private:
    CtcKeywordSpotter spotter_;
    CtcTokenizer tokenizer_;
    Settings settings_;
};

} // namespace vantor
