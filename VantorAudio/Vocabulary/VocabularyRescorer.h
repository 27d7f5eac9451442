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

/// Replaces misheard words of a transcript with the user's terms. First finds candidates: words that look
/// like a term and, in a small vocabulary, words at whose place a term is heard in the audio (the "spotter
/// rescue"). Then a CTC model, which computes the probability of each piece of a word in each frame, scores
/// both the words and the term. The term wins if its score is higher, with some bias in its favour: the
/// "context biasing weight" (cbw).
///
/// Immutable, so thread-safe. Searches throw platform::CancellationError.
class VocabularyRescorer {
public:
    struct Config {
        /// Whether the context biasing weight (cbw) depends on a term's number of tokens. Despite the name,
        /// no threshold is involved. Terms with more tokens than `referenceTokenCount` get a greater weight.
        /// Terms with fewer tokens than the "pivot" get a smaller one: cbw * (tokens / pivot) ^ exponent.
        bool useAdaptiveThresholds = ContextBiasingConstants::defaultUseAdaptiveThresholds;
        int referenceTokenCount = ContextBiasingConstants::defaultReferenceTokenCount;
        std::int64_t shortTermCbwTaperPivot = 1;
        float shortTermCbwTaperExponent = 2;
        /// How similar words must be to a term that is heard in their place. The first minimum is for a
        /// single word, the second for several words.
        float spotterRescueMinSimilarity = 0;
        float spotterRescueMultiWordMinSimilarity = 0;
        bool spotterRescueEnabled = true;
        /// Whether a term loses its bias if the recogniser was certain of the words to replace, unless these
        /// look much like the term.
        bool confidentWordBiasGate = true;

        /// Returns the context biasing weight for a term with `tokenCount` tokens. `baseCbw` is the weight
        /// before it is adapted to the term's length.
        float adaptiveCbw(float baseCbw, int tokenCount) const;
        /// Returns the defaults, changed by the environment variables of ContextBiasingConstants. These are
        /// read only at the first call.
        static const Config& standard();
        bool operator==(const Config&) const = default;
    };

    /// How to find candidates. `byTerm` looks for words that resemble each term. `byWord` looks for terms
    /// that resemble each word. `byWordInTree` does the same with a BKTree, and so needn't compare all terms.
    enum class Search { byTerm, byWord, byWordInTree };

    /// The terms must have CTC tokens. By default, searches `byTerm`; the constant `useBkTree` can change
    /// this to `byWord` which, despite the constant's name, uses no tree. Throws CtcTokenizer::Error.
    static VocabularyRescorer
    create(CtcKeywordSpotter spotter, CustomVocabularyContext vocabulary,
           const Config& config = Config::standard(),
           const platform::Path& ctcModelDirectory = CtcTokenizer::getCtcModelDirectory(),
           Search search = ContextBiasingConstants::useBkTree ? Search::byWord : Search::byTerm);

    const CtcKeywordSpotter& spotter() const { return spotter_; }
    const CustomVocabularyContext& vocabulary() const { return vocabulary_; }
    const Config& config() const { return config_; }

    /// The sound of a transcript, and the rules for comparing its words with terms.
    struct Comparison {
        CtcRows logProbs;         ///< the CTC model's output for the transcript's audio
        double frameDuration = 0; ///< seconds
        float cbw = 0;            ///< context biasing weight, which is added to a term's score
        double marginSeconds = 0; ///< how far a term may be from the replaced words
        float minSimilarity = 0;  ///< how much words must resemble a term without a minimum of its own
    };
    /// Returns the transcript with terms in place of misheard words.
    RescoreOutput ctcTokenRescore(const std::string& transcript, std::span<const TokenTiming> tokenTimings,
                                  const Comparison& comparison) const;
    /// Makes the same comparisons, but returns all proposals with their scores instead of a new transcript.
    CandidateEvidenceOutput ctcTokenEvaluateCandidates(const std::string& transcript,
                                                       std::span<const TokenTiming> tokenTimings,
                                                       const Comparison& comparison) const;
    /// Returns whether there could be anything to compare. Needs no audio.
    bool hasCTCRescoringCandidates(std::span<const TokenTiming> tokenTimings, float minSimilarity) const;

    // The rest of the public part serves the individual steps, such as RescoringPass.

    /// Returns whether a term that is heard may replace words that don't look like it ("spotter rescue").
    bool searchesAudioForTerms() const {
        return config_.spotterRescueEnabled &&
               vocabulary_.terms.size() <= ContextBiasingConstants::largeVocabThreshold;
    }
    using Forms = std::vector<VocabularyText::NormalizedForm>;
    /// Returns the ways to write a vocabulary term: the term and its aliases. Terms that differ only in case
    /// share their aliases.
    const Forms& formsOf(const CustomVocabularyTerm& term) const;
    /// Returns whether a normalised text is the term or an alias of any vocabulary entry.
    bool isVocabulary(const std::string& normalized) const {
        return vocabularyNormalizedSet_.contains(normalized);
    }

    /// How well some words match the audio near their place.
    struct PhraseScore {
        float score = -std::numeric_limits<float>::infinity(); ///< mean log probability per token
        /// How far the score is below that of the tokens that the model finds most likely in `frames`.
        float gapToLikeliestTokens = std::numeric_limits<float>::infinity();
        IndexRange frames;
    };
    PhraseScore scorePhrase(const std::string& phrase, double startTime, double endTime,
                            const Comparison& comparison) const;
    /// Returns the term or, if the CTC model lacks some of its letters, an alias. See CtcTokenizer.
    const std::string& encodableSpelling(const CustomVocabularyTerm& term) const {
        return ctcTokenizer_.encodableSpelling(term);
    }

    /// A term whose spelling resembles some words of the transcript.
    struct CandidateMatch {
        CustomVocabularyTerm term;
        float similarity = 0;
        int spanLength = 1; ///< words
    };
    /// Returns the terms that resemble a word, or the phrase of this word and up to three words after it. The
    /// most similar term comes first. All words are normalised. `minSimilarity` applies to terms that have no
    /// minimum of their own. `searchFloor` is the lowest minimum of any term; a BKTree needs it.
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
    /// The forms of each term. The key consists of the term's text and its aliases.
    std::map<std::pair<std::string, std::vector<std::string>>, Forms> normalizedTermForms_;
    std::set<std::string> vocabularyNormalizedSet_;
    std::optional<BKTree> bkTree_;
};

} // namespace vantor
