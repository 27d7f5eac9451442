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

/// Replaces misheard words of a transcript by the user's terms. Words that look like a term, or are where the
/// CTC model hears one, are compared with it in the audio; the term wins if it fits better, with some bias in
/// its favour. Immutable, so thread-safe. Searches throw platform::CancellationError.
class VocabularyRescorer {
public:
    struct Config {
        bool useAdaptiveThresholds = ContextBiasingConstants::defaultUseAdaptiveThresholds;
        /// Terms with more tokens get a greater bias, those with fewer than the pivot a smaller one.
        int referenceTokenCount = ContextBiasingConstants::defaultReferenceTokenCount;
        std::int64_t shortTermCbwTaperPivot = 1;
        float shortTermCbwTaperExponent = 2;
        /// How similar words must be to a term heard in their place.
        float spotterRescueMinSimilarity = 0;
        float spotterRescueMultiWordMinSimilarity = 0;
        bool spotterRescueEnabled = true;
        bool confidentWordBiasGate = true; ///< no bias against words that the recogniser was certain of

        float adaptiveCbw(float baseCbw, int tokenCount) const;
        /// The defaults, with the environment variables of ContextBiasingConstants as read at the first call.
        static const Config& standard();
        bool operator==(const Config&) const = default;
    };

    /// Whether to search the text for each term, or the terms for each word, one by one or in a tree.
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
        CtcRows logProbs;         ///< of the audio, from the start of the transcript
        double frameDuration = 0; ///< seconds
        float cbw = 0;            ///< bias, added to a term's score
        double marginSeconds = 0; ///< how far from its words a term may be found
        float minSimilarity = 0;
    };
    RescoreOutput ctcTokenRescore(const std::string& transcript, std::span<const TokenTiming> tokenTimings,
                                  const Comparison& comparison) const;
    /// Reports every proposal instead of changing the transcript.
    CandidateEvidenceOutput ctcTokenEvaluateCandidates(const std::string& transcript,
                                                       std::span<const TokenTiming> tokenTimings,
                                                       const Comparison& comparison) const;
    /// Whether there could be anything to compare. Needs no audio.
    bool hasCTCRescoringCandidates(std::span<const TokenTiming> tokenTimings, float minSimilarity) const;

    /// The individual steps.
    using Forms = std::vector<VocabularyText::NormalizedForm>;
    /// Returns a vocabulary term's forms, with the aliases of terms that differ from it only in case.
    const Forms& formsOf(const CustomVocabularyTerm& term) const;
    /// Whether a normalised text is a form of any term.
    bool isVocabulary(const std::string& normalized) const {
        return vocabularyNormalizedSet_.contains(normalized);
    }

    /// How well the CTC model hears some words near their place: the mean score per token, and how far that
    /// is below what the model itself reads in the same frames.
    struct PhraseScore {
        float score = -std::numeric_limits<float>::infinity();
        float shortfall = std::numeric_limits<float>::infinity();
        IndexRange frames;
    };
    PhraseScore scorePhrase(const std::string& phrase, double startTime, double endTime,
                            const Comparison& comparison) const;
    /// See CtcTokenizer.
    const std::string& spokenForm(const CustomVocabularyTerm& term) const {
        return ctcTokenizer_.spokenForm(term);
    }

    struct CandidateMatch {
        CustomVocabularyTerm term;
        float similarity = 0;
        int spanLength = 1; ///< words
    };
    /// Returns the terms that a word may stand for, alone or with up to three after it, most similar first.
    /// All words are normalised. `searchFloor` is the lowest similarity that any term requires.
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
