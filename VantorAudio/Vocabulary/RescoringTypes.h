#pragma once

#include "VantorAudio/Recognition/ASRResult.h"

#include <cmath>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Types that the steps of the vocabulary rescorer pass to each other and to callers.
namespace vantor {

/// The indices in [`begin`, `end`).
struct IndexRange {
    int begin = 0, end = 0;

    bool isEmpty() const { return begin >= end; }
    bool contains(const IndexRange& other) const { return begin <= other.begin && other.end <= end; }
    bool overlaps(const IndexRange& other) const {
        return !isEmpty() && !other.isEmpty() && begin < other.end && other.begin < end;
    }
    auto operator<=>(const IndexRange&) const = default;
};

/// A transcript after misheard words were replaced by terms.
struct RescoreOutput {
    std::string text;
    std::vector<RescoringResult> replacements;
    bool wasModified = false;
    std::vector<std::string> detectedTerms; ///< heard in the audio, even if not in the text
    bool operator==(const RescoreOutput&) const = default;
};

/// Which step proposed a term.
enum class CandidateOrigin { wordCentric, termCentricSingleWord, termCentricMultiWord, spotterRescue };
/// What became of a proposal.
enum class LegacyApplicationOutcome {
    applied,
    rejectedByComparison,
    unavailableEvidence,
    supersededByOverlap
};
/// Convert the enumerators to and from their names.
std::string_view rawValue(CandidateOrigin origin);
std::string_view rawValue(LegacyApplicationOutcome outcome);
std::optional<CandidateOrigin> candidateOrigin(std::string_view rawValue);
std::optional<LegacyApplicationOutcome> legacyApplicationOutcome(std::string_view rawValue);

/// All evidence about a proposal. Scores are mean log probabilities per token.
struct CandidateEvidence {
    int candidateID = 0;
    CandidateOrigin origin{};
    std::string basePhrase; ///< the transcript's words
    std::string canonicalTerm;
    std::optional<std::string> matchedAlias;
    float similarity = 0;
    std::optional<float> rawVocabularyCTCScore, rawOriginalCTCScore;
    std::optional<float> effectiveBoost; ///< added to the term's score
    IndexRange wordRange;                ///< of `basePhrase`
    std::optional<IndexRange> tokenRange;
    std::optional<IndexRange> baseTextUTF8Range;
    std::optional<double> startTime, endTime; ///< seconds
    bool comparisonPassed = false;
    LegacyApplicationOutcome legacyOutcome{};
    std::string reason;
    bool operator==(const CandidateEvidence&) const = default;
};
struct CandidateEvidenceOutput {
    std::string baseText;
    std::vector<std::string> baseWords;
    std::vector<CandidateEvidence> candidates;
    bool operator==(const CandidateEvidenceOutput&) const = default;
};

namespace Rescoring {

/// A word of the transcript.
struct TimedWord {
    std::string word;
    double startTime = 0, endTime = 0;    ///< seconds
    std::optional<IndexRange> tokenRange; ///< empty if there are other tokens between its own
    std::optional<float> minConfidence;   ///< of its tokens
    bool operator==(const TimedWord&) const = default;
};
std::vector<TimedWord> buildWordTimings(std::span<const TokenTiming> tokens);

/// A term that may have been said in place of some words of the transcript.
struct CTCMatchCandidate {
    CandidateOrigin origin{};
    std::string originalPhrase = {};
    std::string vocabTerm = {};
    std::optional<std::string> matchedAlias;
    std::string spokenTerm = {};  ///< the term, or the alias used to search for it
    std::vector<int> vocabTokens; ///< of `spokenTerm`
    float similarity = 0;
    std::vector<int> spanIndices = {}; ///< of the words, ascending
    std::optional<IndexRange> tokenRange;
    double spanStartTime = 0, spanEndTime = 0;

    int spanLength() const { return int(spanIndices.size()); }
};

/// How term and words compare in the audio.
struct CTCMatchResult {
    bool shouldReplace = false;
    bool comparisonWasPerformed = false;
    float originalScore = 0, boostedVocabScore = 0;
    std::optional<float> rawVocabularyCTCScore = {}, rawOriginalCTCScore = {}, effectiveBoost = {};
    std::string replacement = {};
    std::string reason = {};
    std::optional<IndexRange> acousticFrameRange = {}; ///< where the term was found
    std::optional<IndexRange> sourceFrameRange = {};   ///< where the words are
};

/// Returns nothing for a number that isn't finite, which couldn't be stored.
template<class Number>
std::optional<Number> ifFinite(std::optional<Number> value) {
    return value && std::isfinite(*value) ? value : std::nullopt;
}

} // namespace Rescoring
} // namespace vantor
