#include "VantorAudio/Vocabulary/BaseWordRanges.h"
#include "VantorAudio/Vocabulary/RescoringPass.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace vantor::Rescoring {

namespace {

/// A pending replacement as the arbitration sees it.
struct Claim {
    PendingReplacement replacement;
    std::string termKey = VocabularyText::lexicalForm(replacement.candidate.vocabTerm);

    /// Whether the term was heard where the replaced words stand.
    bool isAnchored() const {
        const auto &heard = replacement.result.acousticFrameRange,
                   &written = replacement.result.sourceFrameRange;
        return heard && written && written->contains(*heard);
    }
    /// Whether both are the same thing that was heard once.
    bool isSameSound(const Claim& other) const {
        const auto &heard = replacement.result.acousticFrameRange,
                   &otherHeard = other.replacement.result.acousticFrameRange;
        return heard && otherHeard && termKey == other.termKey && heard->overlaps(*otherHeard);
    }
    bool sharesWord(const Claim& other) const {
        return std::ranges::any_of(replacement.candidate.spanIndices, [&](int index) {
            const auto& others = other.replacement.candidate.spanIndices;
            return std::ranges::find(others, index) != others.end();
        });
    }
    /// Similar proposals first, of equally similar ones those for fewer words.
    auto order() const {
        const CTCMatchCandidate& candidate = replacement.candidate;
        return std::tuple(-std::round(candidate.similarity / 0.05f), candidate.spanLength(),
                          -candidate.similarity);
    }
};

std::string reasonWithoutScores(const CTCMatchResult& result) {
    if (result.reason.find(" > ") == std::string::npos && result.reason.find(" <= ") == std::string::npos)
        return result.reason;
    if (!result.comparisonWasPerformed)
        return "CTC comparison unavailable: required finite score evidence was missing";
    return std::string("CTC comparison ") + (result.shouldReplace ? "passed" : "rejected") +
           ": one or more finite diagnostic scores were unavailable";
}

} // namespace

std::vector<PendingReplacement> arbitratePendingReplacements(std::vector<PendingReplacement> pending) {
    std::vector<Claim> claims, accepted;
    for (PendingReplacement& replacement : pending) claims.push_back({std::move(replacement)});
    std::ranges::stable_sort(claims, {}, &Claim::order);
    for (Claim& claim : claims) {
        const auto isSameSound = [&](const Claim& other) { return claim.isSameSound(other); };
        const auto givesWay = [&](const Claim& other) {
            return claim.isAnchored() && !other.isAnchored() && isSameSound(other) &&
                   !claim.sharesWord(other);
        };
        if (!claim.isAnchored() && std::ranges::any_of(accepted, isSameSound)) continue;
        if (std::ranges::any_of(accepted, [&](const Claim& other) { return claim.sharesWord(other); }))
            continue;
        std::erase_if(accepted, givesWay);
        accepted.push_back(std::move(claim));
    }
    std::vector<PendingReplacement> replacements;
    for (Claim& claim : accepted) replacements.push_back(std::move(claim.replacement));
    return replacements;
}

std::optional<IndexRange> tokenRange(IndexRange wordRange, std::span<const TimedWord> words) {
    std::optional<IndexRange> tokens;
    for (int i = wordRange.begin; i < wordRange.end; ++i) {
        const auto& next = words[std::size_t(i)].tokenRange;
        if (!next || (tokens && tokens->end != next->begin)) return std::nullopt;
        tokens = {tokens ? tokens->begin : next->begin, next->end};
    }
    return tokens;
}

CandidateEvidenceCollector::CandidateEvidenceCollector(std::string baseText,
                                                       std::span<const TimedWord> words) {
    output_.baseText = std::move(baseText);
    for (const TimedWord& word : words) output_.baseWords.push_back(word.word);
    baseWordUTF8Ranges_ = alignBaseWordsToUTF8Ranges(output_.baseText, output_.baseWords);
}

std::optional<IndexRange> CandidateEvidenceCollector::textRange(IndexRange words,
                                                                const std::string& phrase) const {
    for (int i = words.begin; i < words.end; ++i)
        if (!baseWordUTF8Ranges_[std::size_t(i)]) return std::nullopt;
    const IndexRange range{baseWordUTF8Ranges_[std::size_t(words.begin)]->begin,
                           baseWordUTF8Ranges_[std::size_t(words.end - 1)]->end};
    const auto text = substringOfUTF8Range(output_.baseText, range);
    return text && VocabularyText::normalizeForSimilarity(*text) ==
                       VocabularyText::normalizeForSimilarity(phrase)
               ? std::optional(range)
               : std::nullopt;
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
        .baseTextUTF8Range = textRange(words, candidate.originalPhrase),
        .startTime = finite(std::optional(candidate.spanStartTime)),
        .endTime = finite(std::optional(candidate.spanEndTime)),
        .comparisonPassed = result.comparisonWasPerformed && result.shouldReplace,
        .legacyOutcome = !result.comparisonWasPerformed ? unavailableEvidence
                         : result.shouldReplace         ? applied
                                                        : rejectedByComparison,
        .reason = hasScores ? result.reason : reasonWithoutScores(result),
    });
    return id;
}

void CandidateEvidenceCollector::reconcile(const std::set<int>& appliedCandidateIDs) {
    for (CandidateEvidence& candidate : output_.candidates)
        if (candidate.comparisonPassed && !appliedCandidateIDs.contains(candidate.candidateID))
            candidate.legacyOutcome = LegacyApplicationOutcome::supersededByOverlap;
}

} // namespace vantor::Rescoring
