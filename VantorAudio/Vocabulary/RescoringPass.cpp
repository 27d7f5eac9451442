#include "VantorAudio/Vocabulary/RescoringPass.h"

#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Vocabulary/RescoringRules.h"
#include "VantorAudio/Vocabulary/SpotterRescue.h"

#include <algorithm>

namespace vantor {

namespace constants = ContextBiasingConstants;
using Rescoring::TimedWord;

namespace {

constexpr int maxSpan = 4; ///< the most words that one term can replace

/// Counts the words. A hyphenated word counts as several: "a well-known name" has four.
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
      recognizedTerms_(Rescoring::recognizedVocabularySpans(words, rescorer.vocabulary().terms)) {
    std::vector<std::string> normalized, keys;
    for (const TimedWord& word : words) {
        normalized.push_back(VocabularyText::normalizeForSimilarity(word.word));
        keys.push_back(VocabularyText::matchKey(word.word));
        hyphenatedParts_.push_back(std::max(1, countParts(normalized.back())));
    }
    phrases_.resize(maxSpan);
    for (std::size_t length = 1; length <= phrases_.size(); ++length)
        for (std::size_t first = 0; first + length <= words.size(); ++first) {
            Phrase phrase;
            phrase.normalized = VocabularyText::joinedWords(std::span(normalized).subspan(first, length));
            phrase.key = VocabularyText::joinedWords(std::span(keys).subspan(first, length));
            phrase.letters = VocabularyText::characterCodes(phrase.normalized);
            phrases_[length - 1].push_back(std::move(phrase));
        }
}

void RescoringPass::propose(Search search) { search == Search::byTerm ? proposeByTerm() : proposeByWord(); }

std::optional<RescoringPass::Term> RescoringPass::makeTerm(const CustomVocabularyTerm& term) const {
    const int length = int(platform::text::characterCount(term.text));
    const std::span<const int> tokens = ctcTokensOf(term);
    const Forms& forms = rescorer_.formsOf(term);
    if (length < rescorer_.vocabulary().minTermLength || tokens.empty() || forms.empty()) return std::nullopt;
    return Term{.entry = term,
                .tokens = tokens,
                .characterCount = length,
                .canonicalKey = VocabularyText::matchKey(term.text),
                .minSimilarity = term.minSimilarity.value_or(comparison_.minSimilarity),
                .forms = forms};
}

RescoringPass::FormMatch RescoringPass::mostSimilar(const Forms& forms, FormKind kind,
                                                    std::u32string_view letters) {
    float best = 0;
    const VocabularyText::NormalizedForm* bestForm = nullptr;
    for (const auto& form : forms) {
        const FormKind formKind = form.wordCount > 1 ? FormKind::severalWords : FormKind::oneWord;
        if (kind != FormKind::any && kind != formKind) continue;
        const float similarity = VocabularyText::similarity(form.letters, letters);
        if (similarity <= best) continue;
        best = similarity;
        bestForm = &form;
    }
    return {best, bestForm ? bestForm->matchedAlias : std::nullopt};
}

bool RescoringPass::isAlreadyTerm(const Term& term, const Phrase& phrase) const {
    // Compares keys, because normalised text lacks typographic apostrophes: "Acme’s" becomes "acmes".
    const bool isThisTerm = VocabularyText::isCanonicalMatch(phrase.key, term.canonicalKey);
    const bool isOtherTerm =
        rescorer_.isVocabulary(phrase.normalized) && !VocabularyText::contains(term.forms, phrase.normalized);
    return isThisTerm || isOtherTerm;
}

std::optional<float> RescoringPass::requiredSimilarity(const Term& term, int first, int length) const {
    const std::string& word = wordAt(first).normalized;
    if (length == 1) {
        if (Rescoring::isStopword(word) && !VocabularyText::contains(term.forms, word)) return std::nullopt;
        return Rescoring::isMuchShorter(word, term.entry.text)
                   ? std::max(term.minSimilarity, constants::shortWordSimilarity)
                   : term.minSimilarity;
    }
    float required = std::max(term.minSimilarity, constants::multiWordSimilarity);
    // Very common words require more similarity, except words such as "new", which are often part of terms.
    for (int i = first; i < first + length; ++i)
        if (Rescoring::isStopwordEvenInPhrase(wordAt(i).normalized))
            required = std::max(required, constants::stopwordSpanSimilarity);
    return required;
}

void RescoringPass::proposeByTerm() {
    for (const CustomVocabularyTerm& entry : rescorer_.vocabulary().terms) {
        platform::checkCancellation();
        const auto term = makeTerm(entry);
        if (!term) continue;
        std::vector<int> phraseLengths; // word counts of the term's forms that have several words
        for (const auto& form : term->forms)
            if (form.wordCount > 1) phraseLengths.push_back(form.wordCount);
        if (!phraseLengths.empty()) {
            // Skips the whole term if all of these forms are too long, even if another has only one word.
            if (std::ranges::min(phraseLengths) > maxSpan) continue;
            proposeForPhrases(*term, phraseLengths);
        }
        proposeForSingleWords(*term);
    }
    if (rescorer_.searchesAudioForTerms()) proposeDetectedTerms();
}

void RescoringPass::proposeForPhrases(const Term& term, std::span<const int> phraseLengths) {
    const int minWords = std::ranges::min(phraseLengths);
    // The recogniser may have written one of the term's words as two.
    const int maxWords = std::min(std::ranges::max(phraseLengths) + 1, maxSpan);
    // The transcript's "well-known name" may be the term "well known name": fewer words, but as many parts.
    std::set<int> partsOfTerm;
    for (const auto& form : term.forms)
        if (form.wordCount > 1) partsOfTerm.insert(countParts(form.normalized));
    const bool hasHyphens = std::ranges::any_of(hyphenatedParts_, [](int count) { return count > 1; });
    for (int length = hasHyphens ? 1 : minWords; length <= maxWords; ++length)
        for (int first = 0; first + length <= wordCount(); ++first) {
            if (length < minWords) {
                int parts = 0;
                for (int i = first; i < first + length; ++i) parts += hyphenatedParts_[std::size_t(i)];
                if (!partsOfTerm.contains(parts)) continue;
            }
            const Phrase& words = phrase(first, length);
            if (words.normalized.empty()) continue;
            const FormMatch best = mostSimilar(term.forms, FormKind::severalWords, words.letters);
            if (best.similarity < std::max(term.minSimilarity, constants::multiWordSimilarity) ||
                isAlreadyTerm(term, words))
                continue;
            addProposal(CandidateOrigin::termCentricMultiWord, term, {first, first + length}, best);
        }
}

void RescoringPass::proposeForSingleWords(const Term& term) {
    if (std::ranges::none_of(term.forms, [](const auto& form) { return form.wordCount == 1; })) return;
    std::vector<FormMatch> singleWordMatches;
    for (int i = 0; i < wordCount(); ++i)
        singleWordMatches.push_back(mostSimilar(term.forms, FormKind::oneWord, wordAt(i).letters));
    // Returns whether the words after the first may be the rest of the term. A word that nearly is the term
    // itself (a similarity of 0.9) isn't the rest of it.
    const auto mayContinueTerm = [&](int first, int length) {
        if (first + length > wordCount()) return false;
        for (int i = first + 1; i < first + length; ++i)
            if (wordAt(i).normalized.empty() || singleWordMatches[std::size_t(i)].similarity >= 0.9f)
                return false;
        return true;
    };
    for (int first = 0; first < wordCount(); ++first) {
        const Phrase& word = wordAt(first);
        if (word.normalized.empty() || isAlreadyTerm(term, word)) continue;
        FormMatch best = singleWordMatches[std::size_t(first)];
        int length = 1;
        std::u32string letters = word.letters;
        // The recogniser may have split the term: into two words if it has at least 4 characters, into three
        // if it has at least 8.
        for (const auto& [count, minCharacters] : {std::pair(2, 4), std::pair(3, 8)}) {
            if (first + count > wordCount()) break;
            letters += wordAt(first + count - 1).letters;
            if (term.characterCount < minCharacters || !mayContinueTerm(first, count)) continue;
            FormMatch joined = mostSimilar(term.forms, FormKind::oneWord, letters);
            if (joined.similarity <= best.similarity) continue;
            best = std::move(joined);
            length = count;
        }
        const auto required = requiredSimilarity(term, first, length);
        // "SingleWord" refers to the term, which may replace several words.
        if (required && best.similarity >= *required)
            addProposal(CandidateOrigin::termCentricSingleWord, term, {first, first + length}, best);
    }
}

void RescoringPass::proposeDetectedTerms() {
    // Whether a word may contain more than the term, so that replacing it would delete text. This is so if
    // the word is far longer, or from a language that is written without spaces.
    const auto mayContainMoreThan = [](const Phrase& word, const Term& term) {
        constexpr int maxLengthRatio = 3;
        return int(word.letters.size()) > maxLengthRatio * term.characterCount ||
               std::ranges::any_of(word.letters, platform::codepoints::isWrittenWithoutSpaces);
    };
    for (const auto& [entry, span] : Rescoring::findMisheardTerms(words_, rescorer_, comparison_)) {
        const auto term = makeTerm(*entry);
        const int length = span.end - span.begin;
        if (!term || length > maxSpan) continue;
        const Phrase& words = phrase(span.begin, length);
        // Skip words without letters. Live text may begin with punctuation that belongs to an earlier word.
        if (words.normalized.empty() || isAlreadyTerm(*term, words) ||
            rescorer_.isVocabulary(words.normalized))
            continue;
        bool areAllCommon = true, mayLoseText = false;
        for (int i = span.begin; i < span.end; ++i) {
            areAllCommon &= Rescoring::isStopword(wordAt(i).normalized);
            mayLoseText |= mayContainMoreThan(wordAt(i), *term);
        }
        if (areAllCommon || mayLoseText) continue;
        const FormMatch best = mostSimilar(term->forms, FormKind::any, words.letters);
        // How similar the words must be to a term that is heard in their place ("spotter rescue").
        const auto& config = rescorer_.config();
        const float required = std::max(entry->minSimilarity.value_or(0),
                                        length == 1 ? config.spotterRescueMinSimilarity
                                                    : config.spotterRescueMultiWordMinSimilarity);
        if (best.similarity >= required) addProposal(CandidateOrigin::spotterRescue, *term, span, best);
    }
}

void RescoringPass::proposeByWord() {
    // Terms may have minimum similarities of their own. A search in a BKTree must go down to the lowest of
    // them, `searchFloor`. Each match is then held against its own term's minimum.
    float searchFloor = comparison_.minSimilarity;
    for (const CustomVocabularyTerm& term : rescorer_.vocabulary().terms)
        searchFloor = std::min(searchFloor, term.minSimilarity.value_or(searchFloor));
    for (int first = 0; first < wordCount(); ++first) {
        platform::checkCancellation();
        const std::string& word = wordAt(first).normalized;
        if (word.empty()) continue;
        std::vector<std::string> adjacent;
        for (int i = first + 1; i < std::min(first + maxSpan, wordCount()); ++i) {
            if (wordAt(i).normalized.empty()) break;
            adjacent.push_back(wordAt(i).normalized);
        }
        for (const auto& match :
             rescorer_.findCandidateTermsForWord(word, adjacent, comparison_.minSimilarity, searchFloor)) {
            const auto term = makeTerm(match.term);
            if (!term || isAlreadyTerm(*term, phrase(first, match.spanLength))) continue;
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
                                           .vocabTerm = term.entry.text,
                                           .matchedAlias = match.alias,
                                           .searchedSpelling = rescorer_.encodableSpelling(term.entry),
                                           .vocabTokens = {term.tokens.begin(), term.tokens.end()},
                                           .similarity = match.similarity,
                                           .tokenRange = tokenRange(span, words_),
                                           .spanStartTime = words_[std::size_t(span.begin)].startTime,
                                           .spanEndTime = words_[std::size_t(span.end - 1)].endTime};
    for (int i = span.begin; i < span.end; ++i) {
        candidate.originalPhrase += (i > span.begin ? " " : "") + words_[std::size_t(i)].word;
        candidate.spanIndices.push_back(i);
    }
    // A replacement must not destroy a term that already is in the transcript.
    if (Rescoring::preservesRecognizedSpans(candidate, recognizedTerms_, words_))
        proposals_.push_back(std::move(candidate));
}

RescoreOutput RescoringPass::finalizeReplacements() {
    std::vector<Rescoring::PendingReplacement> pending;
    for (const Rescoring::CTCMatchCandidate& candidate : proposals_) {
        platform::checkCancellation();
        const auto result = rescorer_.evaluateCTCMatch(candidate, words_, recognizedTerms_, comparison_);
        std::optional<int> id;
        if (evidence_) id = evidence_->record(candidate, result);
        if (result.shouldReplace) pending.push_back({id, candidate, result});
    }

    RescoreOutput output;
    std::vector<std::string> texts;
    for (const TimedWord& word : words_) texts.push_back(word.word);
    std::set<int> appliedIDs;
    for (const auto& [id, candidate, result] : Rescoring::arbitratePendingReplacements(std::move(pending))) {
        const auto first = texts.begin() + candidate.spanIndices.front();
        const std::span replaced(first, candidate.spanIndices.size());
        std::string text = VocabularyText::preservingBoundaryPunctuation(result.replacement, replaced);
        std::ranges::fill(replaced, ""); // `joinedWords` skips empty words
        *first = std::move(text);        // stands for all replaced words
        output.replacements.push_back({.originalWord = candidate.originalPhrase,
                                       .originalScore = result.originalScore,
                                       .replacementWord = result.replacement,
                                       .replacementScore = result.boostedVocabScore,
                                       .shouldReplace = true,
                                       .reason = result.reason});
        if (id) appliedIDs.insert(*id);
    }
    if (evidence_) evidence_->markSupersededExcept(appliedIDs);
    output.text = VocabularyText::joinedWords(texts);
    output.wasModified = !output.replacements.empty();
    return output;
}

} // namespace vantor
