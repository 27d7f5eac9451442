#include "VantorAudio/Vocabulary/CandidateEvidence.h"

#include "VantorAudio/Vocabulary/BaseWordRanges.h"
#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <algorithm>
#include <array>

namespace vantor {

namespace {

using Names = std::array<std::string_view, 4>;
constexpr Names origins{"wordCentric", "termCentricSingleWord", "termCentricMultiWord", "spotterRescue"};
/// Whether a proposed term was put into the transcript and, if not, why.
constexpr Names outcomes{"applied", "rejectedByComparison", "unavailableEvidence", "supersededByOverlap"};

template<class Case>
std::optional<Case> caseOf(const Names& names, std::string_view name) {
    const auto* const found = std::ranges::find(names, name);
    return found == names.end() ? std::nullopt : std::optional(Case(found - names.begin()));
}

} // namespace

std::string_view rawValue(CandidateOrigin origin) { return origins.at(std::size_t(origin)); }
std::string_view rawValue(LegacyApplicationOutcome outcome) { return outcomes.at(std::size_t(outcome)); }
std::optional<CandidateOrigin> candidateOrigin(std::string_view text) {
    return caseOf<CandidateOrigin>(origins, text);
}
std::optional<LegacyApplicationOutcome> legacyApplicationOutcome(std::string_view text) {
    return caseOf<LegacyApplicationOutcome>(outcomes, text);
}

} // namespace vantor

namespace vantor::Rescoring {

namespace {

/// Returns the reason for a result with a score that isn't finite, such as minus infinity for words that
/// can't be found in the audio. A reason such as "a=1.5 > b=nan" is replaced by a general one.
std::string reasonWithoutScores(const CTCMatchResult& result) {
    if (result.reason.find(" > ") == std::string::npos && result.reason.find(" <= ") == std::string::npos)
        return result.reason;
    if (!result.comparisonWasPerformed)
        return "CTC comparison unavailable: required finite score evidence was missing";
    return std::string("CTC comparison ") + (result.shouldReplace ? "passed" : "rejected") +
           ": one or more finite diagnostic scores were unavailable";
}

} // namespace

CandidateEvidenceCollector::CandidateEvidenceCollector(std::string baseText,
                                                       std::span<const TimedWord> words) {
    output_.baseText = std::move(baseText);
    for (const TimedWord& word : words) output_.baseWords.push_back(word.word);
    baseWordUTF8Ranges_ = alignBaseWordsToUTF8Ranges(output_.baseText, output_.baseWords);
}

std::optional<IndexRange> CandidateEvidenceCollector::findInText(IndexRange words,
                                                                 const std::string& phrase) const {
    for (int i = words.begin; i < words.end; ++i)
        if (!baseWordUTF8Ranges_[std::size_t(i)]) return std::nullopt;
    const IndexRange range{baseWordUTF8Ranges_[std::size_t(words.begin)]->begin,
                           baseWordUTF8Ranges_[std::size_t(words.end - 1)]->end};
    const auto text = substringOfUTF8Range(output_.baseText, range);
    const bool isPhrase = text && VocabularyText::normalizeForSimilarity(*text) ==
                                      VocabularyText::normalizeForSimilarity(phrase);
    return isPhrase ? std::optional(range) : std::nullopt;
}

int CandidateEvidenceCollector::record(const CTCMatchCandidate& candidate, const CTCMatchResult& result) {
    using enum LegacyApplicationOutcome;
    const int id = int(output_.candidates.size());
    const IndexRange words{candidate.spanIndices.front(), candidate.spanIndices.back() + 1};
    const bool hasScores =
        result.rawVocabularyCTCScore && result.rawOriginalCTCScore && result.effectiveBoost;
    output_.candidates.push_back({
        .candidateID = id,
        .origin = candidate.origin,
        .basePhrase = candidate.originalPhrase,
        .canonicalTerm = candidate.vocabTerm,
        .matchedAlias = candidate.matchedAlias,
        .similarity = candidate.similarity,
        .rawVocabularyCTCScore = result.rawVocabularyCTCScore,
        .rawOriginalCTCScore = result.rawOriginalCTCScore,
        .effectiveBoost = result.effectiveBoost,
        .wordRange = words,
        .tokenRange = candidate.tokenRange,
        .baseTextUTF8Range = findInText(words, candidate.originalPhrase),
        .startTime = ifFinite(std::optional(candidate.spanStartTime)),
        .endTime = ifFinite(std::optional(candidate.spanEndTime)),
        .comparisonPassed = result.comparisonWasPerformed && result.shouldReplace,
        // "Legacy" stands for the rescorer's own decision, because callers may make another one from the
        // evidence. `markSupersededExcept` corrects the outcome if another replacement wins.
        .legacyOutcome = !result.comparisonWasPerformed ? unavailableEvidence
                         : result.shouldReplace         ? applied
                                                        : rejectedByComparison,
        .reason = hasScores ? result.reason : reasonWithoutScores(result),
    });
    return id;
}

void CandidateEvidenceCollector::markSupersededExcept(const std::set<int>& appliedCandidateIDs) {
    for (CandidateEvidence& candidate : output_.candidates)
        if (candidate.comparisonPassed && !appliedCandidateIDs.contains(candidate.candidateID))
            candidate.legacyOutcome = LegacyApplicationOutcome::supersededByOverlap;
}

} // namespace vantor::Rescoring
