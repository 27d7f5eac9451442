#pragma once

#include "VantorAudio/Vocabulary/CtcKeywordSpotter.h"
#include "VantorAudio/Vocabulary/CtcTokenizer.h"

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Puts the user's terms into a transcript that has no timestamps. If a term is heard in the audio, it
/// replaces the words that look most like it. Immutable, so thread-safe.
class CanaryKeywordBooster {
public:
    struct Settings {
        /// Lowest score of a term that counts as heard. Scores are mean log probabilities per token, so they
        /// are negative. Always set this to a negative number: 0 accepts hardly any term.
        float minScore = 0;
        float minSimilarity = 0;     ///< lowest similarity of words that are replaced, from 0 to 1
        float maxSimilarity = 0.97f; ///< from this similarity on, words already are the term, and stay
        bool insertOnMiss = false;   ///< if no words are replaced, inserts the term where it was heard
        float insertScoreFloor = 0;  ///< minimum score for inserting
    };
    CanaryKeywordBooster(CtcKeywordSpotter spotter, CtcTokenizer tokenizer, const Settings& settings)
        : spotter_(std::move(spotter)), tokenizer_(std::move(tokenizer)), settings_(settings) {}
    /// Loads the models with CtcModels::downloadAndLoad, in the variant `ctc110m`. Throws what CtcModels and
    /// CtcTokenizer throw.
    static CanaryKeywordBooster load(const Settings& settings);

    struct Result {
        std::string text;
        std::vector<std::string> detected; ///< terms that were heard, sorted
        std::vector<std::string> applied;  ///< terms put into the text, those with the most words first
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
