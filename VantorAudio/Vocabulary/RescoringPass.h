#pragma once

#include "VantorAudio/Vocabulary/CandidateEvidence.h"
#include "VantorAudio/Vocabulary/ReplacementArbitration.h"
#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

namespace vantor {

/// Replaces the misheard words of one transcript. First proposes terms for its words. Then compares the audio
/// with both, and replaces the words if the term fits better.
///
///     RescoringPass pass(rescorer, words, comparison);
///     pass.propose(VocabularyRescorer::Search::byTerm);
///     const RescoreOutput output = pass.finalizeReplacements();
///
/// Rescorer, words and audio must outlive the pass. Not thread-safe.
class RescoringPass {
public:
    using Search = VocabularyRescorer::Search;
    using Comparison = VocabularyRescorer::Comparison;

    RescoringPass(const VocabularyRescorer& rescorer, std::span<const Rescoring::TimedWord> words,
                  const Comparison& comparison, Rescoring::CandidateEvidenceCollector* evidence = nullptr);

    void propose(Search search);
    /// Returns whether there would be any proposal. Needs no audio. Afterwards, the pass can't be used any
    /// more.
    bool hasProposals(Search search);
    RescoreOutput finalizeReplacements();

    /// Returns whether terms may be proposed only because the CTC model hears them, even if no words look
    /// like them.
    static bool mayRescue(const VocabularyRescorer& rescorer);

private:
    using Forms = VocabularyRescorer::Forms;
    /// Consecutive words of the transcript, in the forms in which VocabularyText compares them.
    struct Phrase {
        std::string normalized, lexical;
        std::u32string letters; ///< `normalized`, converted by `comparable`
    };
    /// A term with the values that every step needs.
    struct Term {
        const CustomVocabularyTerm& source;
        std::span<const int> tokens;
        int characterCount;
        std::string canonicalKey; ///< the lexical form of the term
        float minSimilarity;
        const Forms& forms;
    };
    struct FormMatch {
        float similarity = 0;
        std::optional<std::string> alias;
    };
    enum class FormKind { any, oneWord, severalWords };

    /// Returns nothing for a term that is too short, or has no tokens or no letters.
    std::optional<Term> makeTerm(const CustomVocabularyTerm& term) const;
    static FormMatch mostSimilar(const Forms& forms, FormKind kind, std::u32string_view letters);

    int wordCount() const { return int(words_.size()); }
    const Phrase& phrase(int first, int length = 1) const {
        return phrases_[std::size_t(length - 1)][std::size_t(first)];
    }
    /// Returns whether the words already match this term or another one.
    bool alreadyMatchesTerm(const Term& term, const Phrase& phrase) const;
    /// Returns the minimum similarity for a replacement of the words, or nothing for a word that must stay.
    std::optional<float> requiredSimilarity(const Term& term, int first, int length) const;

    void proposeByTerm();
    /// Proposes the term for several words at a time. Returns false if the term has too many words. In this
    /// case, it isn't proposed for single words either.
    bool proposeForPhrases(const Term& term);
    void proposeForSingleWords(const Term& term);
    void proposeByWord();
    void proposeDetectedTerms();

    void addProposal(CandidateOrigin origin, const Term& term, IndexRange span, const FormMatch& match);

    const VocabularyRescorer& rescorer_;
    const std::span<const Rescoring::TimedWord> words_;
    const Comparison comparison_;
    Rescoring::CandidateEvidenceCollector* const evidence_;
    const Rescoring::RecognizedVocabularySpans recognized_;
    std::vector<std::vector<Phrase>> phrases_; ///< [1][5] is the phrase of two words that begins with word 5
    std::vector<int> partCounts_;              ///< hyphenated parts of each word: 2 for "well-known"
    bool isDryRun_ = false, hasProposal_ = false; ///< used only by `hasProposals`
    std::vector<Rescoring::PendingReplacement> pending_;
};

} // namespace vantor
