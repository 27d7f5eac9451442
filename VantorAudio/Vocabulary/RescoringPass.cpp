#include "VantorAudio/Vocabulary/RescoringPass.h"

#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Vocabulary/RescoringRules.h"
#include "VantorAudio/Vocabulary/SpotterRescue.h"

#include <algorithm>
#include <limits>

namespace vantor {

namespace constants = ContextBiasingConstants;
using Rescoring::TimedWord;

namespace {

constexpr int maxSpan = 4; ///< the most words that one term can replace

/// Counts words and the parts of hyphenated ones: "a well-known name" has four.
int countParts(std::string_view normalized) {
    int count = 0;
    for (const std::string_view word : VocabularyText::words(normalized)) {
        auto parts = platform::text::split(word, "-");
        std::erase(parts, "");
        count += int(parts.size());
    }
    return count;
}

/// Returns the range of the words' tokens, or nothing if there are other tokens in between.
std::optional<IndexRange> tokenRange(IndexRange wordRange, std::span<const TimedWord> words) {
    std::optional<IndexRange> tokens;
    for (int i = wordRange.begin; i < wordRange.end; ++i) {
        const auto& next = words[std::size_t(i)].tokenRange;
        if (!next || (tokens && tokens->end != next->begin)) return std::nullopt;
        tokens = {tokens ? tokens->begin : next->begin, next->end};
    }
    return tokens;
}

} // namespace

RescoringPass::RescoringPass(const VocabularyRescorer& rescorer, std::span<const TimedWord> words,
                             const Comparison& comparison, Rescoring::CandidateEvidenceCollector* evidence)
    : rescorer_(rescorer),
      words_(words),
      comparison_(comparison),
      evidence_(evidence),
      recognized_(Rescoring::recognizedVocabularySpans(words, rescorer.vocabulary().terms)) {
    std::vector<std::string> normalized, lexical;
    for (const TimedWord& word : words) {
        normalized.push_back(VocabularyText::normalizeForSimilarity(word.word));
        lexical.push_back(VocabularyText::lexicalForm(word.word));
        partCounts_.push_back(std::max(1, countParts(normalized.back())));
    }
    phrases_.resize(maxSpan);
    for (std::size_t length = 1; length <= phrases_.size(); ++length)
        for (std::size_t first = 0; first + length <= words.size(); ++first) {
            std::string text = VocabularyText::joinedWords(std::span(normalized).subspan(first, length));
            std::u32string letters = VocabularyText::comparable(text);
            phrases_[length - 1].push_back(
                {std::move(text), VocabularyText::joinedWords(std::span(lexical).subspan(first, length)),
                 std::move(letters)});
        }
}

bool RescoringPass::mayRescue(const VocabularyRescorer& rescorer) {
    return rescorer.config().spotterRescueEnabled &&
           rescorer.vocabulary().terms.size() <= constants::largeVocabThreshold;
}

void RescoringPass::propose(Search search) { search == Search::byTerm ? proposeByTerm() : proposeByWord(); }

bool RescoringPass::hasProposals(Search search) {
    isDryRun_ = true;
    propose(search);
    return hasProposal_;
}

std::optional<RescoringPass::Term> RescoringPass::makeTerm(const CustomVocabularyTerm& term) const {
    const int length = int(platform::text::characterCount(term.text));
    const std::span<const int> tokens = ctcTokensOf(term);
    const Forms& forms = rescorer_.formsOf(term);
    if (length < rescorer_.vocabulary().minTermLength || tokens.empty() || forms.empty()) return std::nullopt;
    return Term{term,
                tokens,
                length,
                VocabularyText::lexicalForm(term.text),
                term.minSimilarity.value_or(comparison_.minSimilarity),
                forms};
}

RescoringPass::FormMatch RescoringPass::mostSimilar(const Forms& forms, FormKind kind,
                                                    std::u32string_view letters) {
    float best = 0;
    const VocabularyText::NormalizedForm* bestForm = nullptr;
    for (const auto& form : forms) {
        if (kind != FormKind::any && (form.wordCount > 1) != (kind == FormKind::severalWords)) continue;
        const float similarity = VocabularyText::similarity(form.letters, letters);
        if (similarity <= best) continue;
        best = similarity;
        bestForm = &form;
    }
    return {best, bestForm ? bestForm->matchedAlias : std::nullopt};
}

bool RescoringPass::alreadyMatchesTerm(const Term& term, const Phrase& phrase) const {
    return VocabularyText::isCanonicalMatch(phrase.lexical, term.canonicalKey) ||
           (rescorer_.isVocabulary(phrase.normalized) &&
            !VocabularyText::contains(term.forms, phrase.normalized));
}

std::optional<float> RescoringPass::requiredSimilarity(const Term& term, int first, int length) const {
    const std::string& word = phrase(first).normalized;
    if (length == 1) {
        if (Rescoring::isStopword(word) && !VocabularyText::contains(term.forms, word)) return std::nullopt;
        return Rescoring::isMuchShorter(word, term.source.text)
                   ? std::max(term.minSimilarity, constants::shortWordSimilarity)
                   : term.minSimilarity;
    }
    float required = std::max(term.minSimilarity, constants::multiWordSimilarity);
    for (int i = first; i < first + length; ++i)
        if (Rescoring::isMultiWordStopword(phrase(i).normalized))
            required = std::max(required, constants::stopwordSpanSimilarity);
    return required;
}

void RescoringPass::proposeByTerm() {
    for (const CustomVocabularyTerm& source : rescorer_.vocabulary().terms) {
        if (hasProposal_) return;
        platform::checkCancellation();
        if (const auto term = makeTerm(source); term && proposeForPhrases(*term))
            proposeForSingleWords(*term);
    }
    if (mayRescue(rescorer_)) proposeDetectedTerms();
}

bool RescoringPass::proposeForPhrases(const Term& term) {
    int minWords = std::numeric_limits<int>::max(), maxWords = 0;
    std::set<int> partCounts;
    for (const auto& form : term.forms) {
        if (form.wordCount < 2) continue;
        minWords = std::min(minWords, form.wordCount);
        maxWords = std::max(maxWords, form.wordCount);
        partCounts.insert(countParts(form.normalized));
    }
    if (maxWords == 0) return true;
    // The recogniser may have written one of the term's words as two.
    const int longest = std::min(maxWords + 1, maxSpan);
    if (minWords > longest) return false;
    const bool hasHyphens = std::ranges::any_of(partCounts_, [](int count) { return count > 1; });
    for (int length = hasHyphens ? 1 : minWords; length <= longest; ++length)
        for (int first = 0; first + length <= wordCount() && !hasProposal_; ++first) {
            if (length < minWords) { // too few, but hyphenated words may stand for several
                int parts = 0;
                for (int i = first; i < first + length; ++i) parts += partCounts_[std::size_t(i)];
                if (!partCounts.contains(parts)) continue;
            }
            const Phrase& words = phrase(first, length);
            if (words.normalized.empty()) continue;
            const FormMatch best = mostSimilar(term.forms, FormKind::severalWords, words.letters);
            if (best.similarity < std::max(term.minSimilarity, constants::multiWordSimilarity) ||
                alreadyMatchesTerm(term, words))
                continue;
            addProposal(CandidateOrigin::termCentricMultiWord, term, {first, first + length}, best);
        }
    return true;
}

void RescoringPass::proposeForSingleWords(const Term& term) {
    if (std::ranges::none_of(term.forms, [](const auto& form) { return form.wordCount == 1; })) return;
    std::vector<FormMatch> singleWordMatches;
    for (int i = 0; i < wordCount(); ++i)
        singleWordMatches.push_back(mostSimilar(term.forms, FormKind::oneWord, phrase(i).letters));
    // Returns whether the words after the first may be the rest of the term. A word that nearly is the term
    // itself (a similarity of 0.9) isn't the rest of it.
    const auto mayContinueTerm = [&](int first, int length) {
        if (first + length > wordCount()) return false;
        for (int i = first + 1; i < first + length; ++i)
            if (phrase(i).normalized.empty() || singleWordMatches[std::size_t(i)].similarity >= 0.9f)
                return false;
        return true;
    };
    for (int first = 0; first < wordCount() && !hasProposal_; ++first) {
        const Phrase& word = phrase(first);
        if (word.normalized.empty() || alreadyMatchesTerm(term, word)) continue;
        FormMatch best = singleWordMatches[std::size_t(first)];
        int length = 1;
        std::u32string letters = word.letters;
        // The recogniser may have split the term: into two words if it has at least 4 characters, into three
        // if it has at least 8.
        for (const auto& [count, minCharacters] : {std::pair(2, 4), std::pair(3, 8)}) {
            if (first + count > wordCount()) break;
            letters += phrase(first + count - 1).letters;
            if (term.characterCount < minCharacters || !mayContinueTerm(first, count)) continue;
            FormMatch joined = mostSimilar(term.forms, FormKind::oneWord, letters);
            if (joined.similarity <= best.similarity) continue;
            best = std::move(joined);
            length = count;
        }
        const auto required = requiredSimilarity(term, first, length);
        if (required && best.similarity >= *required)
            addProposal(CandidateOrigin::termCentricSingleWord, term, {first, first + length}, best);
    }
}

void RescoringPass::proposeDetectedTerms() {
    // A word contains more than the misheard term if it is much longer, or in a language that is written
    // without spaces.
    const auto isTooLongFor = [](const Phrase& word, const Term& term) {
        constexpr int maxLengthRatio = 3;
        return int(word.letters.size()) > maxLengthRatio * term.characterCount ||
               std::ranges::any_of(word.letters, platform::codepoints::isWrittenWithoutSpaces);
    };
    for (const auto& [source, span] : Rescoring::findMisheardTerms(words_, rescorer_, comparison_)) {
        const auto term = makeTerm(*source);
        const int length = span.end - span.begin;
        if (!term || length > maxSpan) continue;
        const Phrase& words = phrase(span.begin, length);
        // Skip words without letters. Live text may begin with punctuation that belongs to an earlier word.
        if (words.normalized.empty() || alreadyMatchesTerm(*term, words) ||
            rescorer_.isVocabulary(words.normalized))
            continue;
        bool isCommon = true, isTooLong = false;
        for (int i = span.begin; i < span.end; ++i) {
            isCommon &= Rescoring::isStopword(phrase(i).normalized);
            isTooLong |= isTooLongFor(phrase(i), *term);
        }
        if (isCommon || isTooLong) continue;
        const FormMatch best = mostSimilar(term->forms, FormKind::any, words.letters);
        const auto& config = rescorer_.config();
        const float floor = std::max(source->minSimilarity.value_or(0),
                                     length == 1 ? config.spotterRescueMinSimilarity
                                                 : config.spotterRescueMultiWordMinSimilarity);
        if (best.similarity >= floor) addProposal(CandidateOrigin::spotterRescue, *term, span, best);
    }
}

void RescoringPass::proposeByWord() {
    float searchFloor = comparison_.minSimilarity;
    for (const CustomVocabularyTerm& term : rescorer_.vocabulary().terms)
        searchFloor = std::min(searchFloor, term.minSimilarity.value_or(searchFloor));
    for (int first = 0; first < wordCount() && !hasProposal_; ++first) {
        platform::checkCancellation();
        const std::string& word = phrase(first).normalized;
        if (word.empty()) continue;
        std::vector<std::string> adjacent;
        for (int i = first + 1; i < std::min(first + maxSpan, wordCount()); ++i) {
            if (phrase(i).normalized.empty()) break;
            adjacent.push_back(phrase(i).normalized);
        }
        for (const auto& match :
             rescorer_.findCandidateTermsForWord(word, adjacent, comparison_.minSimilarity, searchFloor)) {
            const auto term = makeTerm(match.term);
            if (!term || alreadyMatchesTerm(*term, phrase(first, match.spanLength))) continue;
            const auto required = requiredSimilarity(*term, first, match.spanLength);
            if (required && match.similarity >= *required)
                addProposal(CandidateOrigin::wordCentric, *term, {first, first + match.spanLength},
                            {match.similarity, std::nullopt});
        }
    }
}

void RescoringPass::addProposal(CandidateOrigin origin, const Term& term, IndexRange span,
                                const FormMatch& match) {
    Rescoring::CTCMatchCandidate candidate{.origin = origin,
                                           .vocabTerm = term.source.text,
                                           .matchedAlias = match.alias,
                                           .spokenTerm = rescorer_.spokenForm(term.source),
                                           .vocabTokens = {term.tokens.begin(), term.tokens.end()},
                                           .similarity = match.similarity,
                                           .tokenRange = tokenRange(span, words_),
                                           .spanStartTime = words_[std::size_t(span.begin)].startTime,
                                           .spanEndTime = words_[std::size_t(span.end - 1)].endTime};
    for (int i = span.begin; i < span.end; ++i) {
        candidate.originalPhrase += (i > span.begin ? " " : "") + words_[std::size_t(i)].word;
        candidate.spanIndices.push_back(i);
    }
    if (!Rescoring::preservesRecognizedSpans(candidate, recognized_, words_)) return;
    hasProposal_ = isDryRun_;
    if (isDryRun_) return;
    auto result = rescorer_.evaluateCTCMatch(candidate, words_, recognized_, comparison_);
    std::optional<int> id;
    if (evidence_) id = evidence_->record(candidate, result);
    if (result.shouldReplace) pending_.push_back({id, std::move(candidate), std::move(result)});
}

RescoreOutput RescoringPass::finalizeReplacements() {
    RescoreOutput output;
    std::vector<std::string> texts;
    for (const TimedWord& word : words_) texts.push_back(word.word);
    std::set<int> applied;
    for (const auto& [id, candidate, result] : Rescoring::arbitratePendingReplacements(std::move(pending_))) {
        const auto first = texts.begin() + candidate.spanIndices.front();
        const std::span replaced(first, candidate.spanIndices.size());
        std::string text = VocabularyText::preservingBoundaryPunctuation(result.replacement, replaced);
        std::ranges::fill(replaced, "");
        *first = std::move(text);
        output.replacements.push_back({candidate.originalPhrase, result.originalScore, result.replacement,
                                       result.boostedVocabScore, true, result.reason});
        if (id) applied.insert(*id);
    }
    if (evidence_) evidence_->reconcile(applied);
    output.text = VocabularyText::joinedWords(texts);
    output.wasModified = !output.replacements.empty();
    return output;
}

} // namespace vantor
