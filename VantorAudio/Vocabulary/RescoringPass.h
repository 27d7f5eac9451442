#pragma once

#include "VantorAudio/Vocabulary/CandidateEvidence.h"
#include "VantorAudio/Vocabulary/ReplacementArbitration.h"
#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

namespace vantor {

/// Replaces the misheard words of one transcript. First proposes terms for some of its words. Then replaces
/// these words if the term fits the audio better than they do.
///
///     RescoringPass pass(rescorer, words, comparison);
///     pass.propose(VocabularyRescorer::Search::byTerm);
///     const RescoreOutput output = pass.finalizeReplacements();
///
/// The rescorer, the words and the comparison's log probabilities must outlive the pass. Not thread-safe.
class RescoringPass {
public:
    using Search = VocabularyRescorer::Search;
    using Comparison = VocabularyRescorer::Comparison;

    RescoringPass(const VocabularyRescorer& rescorer, std::span<const Rescoring::TimedWord> words,
                  const Comparison& comparison, Rescoring::CandidateEvidenceCollector* evidence = nullptr);

    void propose(Search search);
    bool hasProposals() const { return !proposals_.empty(); }
    /// Compares the proposed terms with the words, and returns the transcript with the replaced words. Tells
    /// `evidence` about all proposals.
    RescoreOutput finalizeReplacements();

private:
    using Forms = VocabularyRescorer::Forms; ///< a term and its aliases
    /// Consecutive words of the transcript, with the values for comparing them with terms.
    struct Phrase {
        std::string normalized; ///< by `normalizeForSimilarity`
        std::string key;        ///< by `matchKey`, which makes typographic apostrophes plain
        std::u32string letters; ///< the `characterCodes` of `normalized`
    };
    /// A term with the values that every step needs.
    struct Term {
        const CustomVocabularyTerm& entry; ///< the term in the vocabulary
        std::span<const int> tokens;
        int characterCount;
        std::string canonicalKey; ///< by `matchKey`
        float minSimilarity;
        const Forms& forms;
    };
    /// How similar some words are to the most similar form of a term.
    struct FormMatch {
        float similarity = 0;
        std::optional<std::string> alias; ///< no value if this form is the term itself
    };
    enum class FormKind { any, oneWord, severalWords };

    /// Returns nothing for a term that is too short, or has no tokens or no letters.
    std::optional<Term> makeTerm(const CustomVocabularyTerm& term) const;
    static FormMatch mostSimilar(const Forms& forms, FormKind kind, std::u32string_view letters);

    int wordCount() const { return int(words_.size()); }
    const Phrase& phrase(int first, int length) const {
        return phrases_[std::size_t(length - 1)][std::size_t(first)];
    }
    const Phrase& wordAt(int index) const { return phrase(index, 1); }
    /// Returns whether the words already are this term, or another one of the vocabulary.
    bool isAlreadyTerm(const Term& term, const Phrase& phrase) const;
    /// Returns the minimum similarity for a replacement of the words, or nothing for a word that must stay.
    std::optional<float> requiredSimilarity(const Term& term, int first, int length) const;

    /// Looks for words that resemble each term, and for terms that are heard, even if they resemble no word.
    void proposeByTerm();
    /// Compares the term's forms (itself and its aliases) that have several words with phrases, and proposes
    /// the term in place of similar ones. `phraseLengths` are the word counts of these forms.
    void proposeForPhrases(const Term& term, std::span<const int> phraseLengths);
    void proposeForSingleWords(const Term& term); ///< for words that resemble a form of one word
    void proposeDetectedTerms();                  ///< terms that are heard in the audio
    /// Looks for terms that resemble each word.
    void proposeByWord();

    void addProposal(CandidateOrigin origin, const Term& term, IndexRange span, const FormMatch& match);

    const VocabularyRescorer& rescorer_;
    const std::span<const Rescoring::TimedWord> words_;
    const Comparison comparison_;
    Rescoring::CandidateEvidenceCollector* const evidence_;
    const Rescoring::RecognizedVocabularySpans recognizedTerms_;
    std::vector<std::vector<Phrase>> phrases_; ///< by number of words minus 1, then by first word
    std::vector<int> hyphenatedParts_; ///< how many hyphenated parts each word has: 2 for "well-known"
    std::vector<Rescoring::CTCMatchCandidate> proposals_;
};

} // namespace vantor
