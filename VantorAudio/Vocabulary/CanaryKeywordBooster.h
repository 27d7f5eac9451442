#pragma once

#include "VantorAudio/Vocabulary/CtcKeywordSpotter.h"
#include "VantorAudio/Vocabulary/CtcTokenizer.h"

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Puts a user's terms into the transcript of a recogniser that tells no times: a term that is heard in the
/// sound takes the place of the words that look most like it. Never changes: any thread.
class CanaryKeywordBooster {
public:
    struct Settings {
        float minScore = 0;          ///< of a term that counts as heard: a token's mean logarithm
        float minSimilarity = 0;     ///< of words that may give way, 0 to 1
        float maxSimilarity = 0.97f; ///< from here on they are the term already
        bool insertOnMiss = false;   ///< a term that has found no such words is put where it was heard
        float insertScoreFloor = 0;  ///< if it scores so much
    };
    CanaryKeywordBooster(CtcKeywordSpotter spotter, CtcTokenizer tokenizer, const Settings& settings)
        : spotter_(std::move(spotter)), tokenizer_(std::move(tokenizer)), settings_(settings) {}
    /// With the small CTC model from the toolkit's own cache, fetched if it is missing. Throws as CtcModels
    /// and CtcTokenizer do.
    static CanaryKeywordBooster load(const Settings& settings);

    struct Result {
        std::string text;
        std::vector<std::string> detected; ///< terms that were heard, sorted
        std::vector<std::string> applied;  ///< those that were put into the text, in that order
        bool operator==(const Result&) const = default;
    };
    /// For the whole sound of the transcript, 16 kHz mono. Throws as the spotter does.
    Result boost(const std::string& transcript, std::span<const float> audioSamples,
                 CustomVocabularyContext vocabulary) const;

private:
    CtcKeywordSpotter spotter_;
    CtcTokenizer tokenizer_;
    Settings settings_;
};

} // namespace vantor
