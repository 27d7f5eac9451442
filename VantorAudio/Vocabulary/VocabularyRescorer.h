#pragma once

#include "VantorAudio/Vocabulary/BKTree.h"
#include "VantorAudio/Vocabulary/ContextBiasingConstants.h"
#include "VantorAudio/Vocabulary/CtcKeywordSpotter.h"
#include "VantorAudio/Vocabulary/CtcTokenizer.h"
#include "VantorAudio/Vocabulary/RecognizedVocabularySpans.h"
#include "VantorAudio/Vocabulary/RescoringTypes.h"
#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace vantor {

/// Replaces misheard words of a transcript with the user's terms. Considers words that look like a term and,
/// with up to 10 terms, words where a term is heard in the audio. A CTC model, which computes the probability
/// of each piece of a word in each frame, then scores both. The term wins if its score is higher, with some
/// bias in its favour.
///
/// Immutable, so thread-safe. Searches throw platform::CancellationError.
class VocabularyRescorer {
public:
    struct Config {
        bool useAdaptiveThresholds = ContextBiasingConstants::defaultUseAdaptiveThresholds;
        /// Terms with more tokens than `referenceTokenCount` get a greater bias. Terms with fewer tokens than
        /// the pivot get a smaller one, which shrinks faster with a greater exponent. A pivot of 1 has no
        /// effect.
        int referenceTokenCount = ContextBiasingConstants::defaultReferenceTokenCount;
        std::int64_t shortTermCbwTaperPivot = 1;
        float shortTermCbwTaperExponent = 2;
        /// How similar the words must be to a term that is heard in their place: a single word, and several.
        float spotterRescueMinSimilarity = 0;
        float spotterRescueMultiWordMinSimilarity = 0;
        bool spotterRescueEnabled = true;
        /// No bias against words that the recogniser was certain of, unless they look much like the term.
        bool confidentWordBiasGate = true;

        float adaptiveCbw(float baseCbw, int tokenCount) const;
        /// Returns the defaults, changed by the environment variables of ContextBiasingConstants. These are
        /// read only at the first call.
        static const Config& standard();
        bool operator==(const Config&) const = default;
    };

    /// How to find candidates. `byTerm` looks for words that resemble each term. `byWord` looks for terms
    /// that resemble each word. `byWordInTree` does the same with a BKTree, and so needn't compare all terms.
    enum class Search { byTerm, byWord, byWordInTree };

    /// The terms must have CTC tokens. Throws CtcTokenizer::Error.
    static VocabularyRescorer
    create(CtcKeywordSpotter spotter, CustomVocabularyContext vocabulary,
           const Config& config = Config::standard(),
           const platform::Path& ctcModelDirectory = CtcTokenizer::getCtcModelDirectory(),
           Search search = ContextBiasingConstants::useBkTree ? Search::byWord : Search::byTerm);

    const CtcKeywordSpotter& spotter() const { return spotter_; }
    const CustomVocabularyContext& vocabulary() const { return vocabulary_; }
    const Config& config() const { return config_; }

    struct Comparison {
        CtcRows logProbs;         ///< the CTC model's output for the transcript's audio
        double frameDuration = 0; ///< seconds
        float cbw = 0;            ///< bias, added to a term's score
        double marginSeconds = 0; ///< how far a term may be from the replaced words
        float minSimilarity = 0;
    };
    RescoreOutput ctcTokenRescore(const std::string& transcript, std::span<const TokenTiming> tokenTimings,
                                  const Comparison& comparison) const;
    /// Makes the same comparisons, but returns all proposals with their scores instead of a new transcript.
    CandidateEvidenceOutput ctcTokenEvaluateCandidates(const std::string& transcript,
                                                       std::span<const TokenTiming> tokenTimings,
                                                       const Comparison& comparison) const;
    /// Returns whether there could be anything to compare. Needs no audio.
    bool hasCTCRescoringCandidates(std::span<const TokenTiming> tokenTimings, float minSimilarity) const;

    /// The rest of the public part serves the individual steps, such as RescoringPass.
    using Forms = std::vector<VocabularyText::NormalizedForm>;
    /// Returns the ways to write a vocabulary term: the term and its aliases. Terms that differ only in case
    /// share their aliases.
    const Forms& formsOf(const CustomVocabularyTerm& term) const;
    /// Returns whether a normalised text is the term or an alias of any vocabulary entry.
    bool isVocabulary(const std::string& normalized) const {
        return vocabularyNormalizedSet_.contains(normalized);
    }

    /// How well some words match the audio near their place. `score` is the mean log probability per token.
    /// `shortfall` is how far this is below the best possible score in the same frames.
    struct PhraseScore {
        float score = -std::numeric_limits<float>::infinity();
        float shortfall = std::numeric_limits<float>::infinity();
        IndexRange frames;
    };
    PhraseScore scorePhrase(const std::string& phrase, double startTime, double endTime,
                            const Comparison& comparison) const;
    /// Like CtcTokenizer::spokenForm.
    const std::string& spokenForm(const CustomVocabularyTerm& term) const {
        return ctcTokenizer_.spokenForm(term);
    }

    struct CandidateMatch {
        CustomVocabularyTerm term;
        float similarity = 0;
        int spanLength = 1; ///< words
    };
    /// Returns the terms that may have been said instead of a word, or of the word and up to three after it,
    /// most similar first. All words are normalised. `searchFloor` is the lowest similarity that any term
    /// requires.
    std::vector<CandidateMatch> findCandidateTermsForWord(std::string_view normalizedWord,
                                                          std::span<const std::string> adjacentNormalized,
                                                          float minSimilarity, float searchFloor) const;
    Rescoring::CTCMatchResult evaluateCTCMatch(const Rescoring::CTCMatchCandidate& candidate,
                                               std::span<const Rescoring::TimedWord> words,
                                               const Rescoring::RecognizedVocabularySpans& recognized,
                                               const Comparison& comparison) const;

private:
    VocabularyRescorer(CtcKeywordSpotter spotter, CustomVocabularyContext vocabulary, const Config& config,
                       CtcTokenizer tokenizer, Search search);

    CtcKeywordSpotter spotter_;
    CustomVocabularyContext vocabulary_;
    Config config_;
    CtcTokenizer ctcTokenizer_;
    Search search_;
    std::map<std::pair<std::string, std::vector<std::string>>, Forms> normalizedTermForms_; ///< text, aliases
    std::set<std::string> vocabularyNormalizedSet_;
    std::optional<BKTree> bkTree_;
};

} // namespace vantor
