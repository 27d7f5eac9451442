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

/// A range of indices: from `begin` up to, but not including, `end`.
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
    /// Terms heard in the audio, even if not in the text. Only VocabularyBoostingSession fills this in.
    std::vector<std::string> detectedTerms;
    bool operator==(const RescoreOutput&) const = default;
};

/// Which step proposed a term: `wordCentric` looks for terms similar to each word, the next two for words
/// similar to each term. `spotterRescue` proposes terms that are heard in the audio.
enum class CandidateOrigin { wordCentric, termCentricSingleWord, termCentricMultiWord, spotterRescue };
/// What became of a proposal. It may lose the comparison with the transcript's words, or lack the scores for
/// one. If it wins, another replacement may still take its place.
enum class LegacyApplicationOutcome {
    applied,
    rejectedByComparison,
    unavailableEvidence,
    supersededByOverlap
};
/// Convert the enumerators to and from their names, such as "wordCentric".
std::string_view rawValue(CandidateOrigin origin);
std::string_view rawValue(LegacyApplicationOutcome outcome);
std::optional<CandidateOrigin> candidateOrigin(std::string_view rawValue);
std::optional<LegacyApplicationOutcome> legacyApplicationOutcome(std::string_view rawValue);

/// All evidence about a proposed replacement. Scores are mean log probabilities per token.
struct CandidateEvidence {
    int candidateID = 0;
    CandidateOrigin origin{};
    std::string basePhrase; ///< the transcript's words
    std::string canonicalTerm;
    std::optional<std::string> matchedAlias; ///< the term's alias that resembles the words, if any
    float similarity = 0;
    std::optional<float> rawVocabularyCTCScore, rawOriginalCTCScore;
    std::optional<float> effectiveBoost; ///< added to the term's score
    IndexRange wordRange;                ///< position of `basePhrase` in the transcript
    std::optional<IndexRange> tokenRange;
    std::optional<IndexRange> baseTextUTF8Range; ///< position of `basePhrase` in the text, in bytes
    std::optional<double> startTime, endTime;    ///< seconds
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
    std::optional<IndexRange> tokenRange; ///< no value if there are other tokens between its own
    std::optional<float> minConfidence;   ///< lowest confidence of its tokens
    bool operator==(const TimedWord&) const = default;
};
std::vector<TimedWord> buildWordTimings(std::span<const TokenTiming> tokens);

/// A term that may have been said in place of some words of the transcript.
struct CTCMatchCandidate {
    CandidateOrigin origin{};
    std::string originalPhrase = {}; ///< the transcript's words
    std::string vocabTerm = {};      ///< the term as the user wrote it
    std::optional<std::string> matchedAlias;
    std::string spokenTerm = {};  ///< the term, or the alias used to search for it
    std::vector<int> vocabTokens; ///< tokens of `spokenTerm`
    float similarity = 0;
    std::vector<int> spanIndices = {}; ///< indices of the words, ascending
    std::optional<IndexRange> tokenRange;
    double spanStartTime = 0, spanEndTime = 0; ///< when the words were spoken, in seconds

    int spanLength() const { return int(spanIndices.size()); }
};

/// How well a term and the transcript's words fit the audio. Scores are mean log probabilities per token. The
/// boosted score includes the bias towards terms, the raw ones don't.
struct CTCMatchResult {
    bool shouldReplace = false;
    bool comparisonWasPerformed = false;
    float originalScore = 0, boostedVocabScore = 0;
    std::optional<float> rawVocabularyCTCScore = {}, rawOriginalCTCScore = {}, effectiveBoost = {};
    std::string replacement = {};
    std::string reason = {};
    std::optional<IndexRange> acousticFrameRange = {}; ///< frames in which the term was heard
    std::optional<IndexRange> sourceFrameRange = {};   ///< frames of the transcript's words
};

/// Returns nothing for a number that isn't finite.
template<class Number>
std::optional<Number> ifFinite(std::optional<Number> value) {
    return value && std::isfinite(*value) ? value : std::nullopt;
}

} // namespace Rescoring
} // namespace vantor
