#pragma once

#include "VantorAudio/Vocabulary/CandidateEvidence.h"
#include "VantorAudio/Vocabulary/ReplacementArbitration.h"
#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

namespace vantor {

/// One pass over a transcript: proposes terms for its words, compares both with the audio, and replaces the
/// words that lose. Rescorer, words and audio must outlive it. One thread at a time.
class RescoringPass {
public:
    using Search = VocabularyRescorer::Search;
    using Comparison = VocabularyRescorer::Comparison;

    RescoringPass(const VocabularyRescorer& rescorer, std::span<const Rescoring::TimedWord> words,
                  const Comparison& comparison, Rescoring::CandidateEvidenceCollector* evidence = nullptr);

    void propose(Search search);
    /// Whether there is any proposal. Compares nothing.
    bool hasProposals(Search search);
    RescoreOutput finalizeReplacements();

    /// Whether terms may be proposed only because the CTC model hears them.
    static bool mayRescue(const VocabularyRescorer& rescorer);

private:
    using Forms = VocabularyRescorer::Forms;
    struct Phrase {
        std::string normalized, lexical;
        std::u32string letters; ///< `normalized`, converted by `comparable`
    };
    /// A term with the values that every step needs.
    struct Term {
        const CustomVocabularyTerm& source;
        std::span<const int> tokens;
        int characterCount;
        std::string canonicalKey;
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
    /// Whether the words already match this term or another one.
    bool alreadyMatchesTerm(const Term& term, const Phrase& phrase) const;
    /// Returns the similarity at which the words may be replaced, or nothing for a word that must stay.
    std::optional<float> requiredSimilarity(const Term& term, int first, int length) const;

    void proposeByTerm();
    /// Returns false if the term's single-word forms don't count either.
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
    std::vector<std::vector<Phrase>> phrases_; ///< by length - 1 and first word
    std::vector<int> partCounts_;              ///< hyphenated parts of each word
    bool isDryRun_ = false, hasProposal_ = false;
    std::vector<Rescoring::PendingReplacement> pending_;
};

} // namespace vantor
