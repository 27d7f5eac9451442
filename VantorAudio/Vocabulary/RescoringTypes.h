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

/// Which step proposed a term.
enum class CandidateOrigin {
    wordCentric,           ///< looks for terms similar to each word
    termCentricSingleWord, ///< looks for words similar to each term of one word
    termCentricMultiWord,  ///< looks for words similar to each term of several words
    spotterRescue          ///< finds terms in the audio, even if the transcript has no similar words
};
/// What the rescorer itself decides about a proposed term: whether to put it into the transcript and, if not,
/// why. It is called "legacy" because callers may make another decision, based on the evidence.
enum class LegacyApplicationOutcome {
    applied,
    rejectedByComparison, ///< the transcript's words fit the audio better
    unavailableEvidence,  ///< the scores for a comparison are missing
    supersededByOverlap   ///< the term fits better, but another replacement took its place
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
    std::optional<float> rawVocabularyCTCScore, rawOriginalCTCScore; ///< of the term and of the words
    std::optional<float> effectiveBoost;                             ///< added to the term's score
    IndexRange wordRange;                        ///< position of `basePhrase` in the transcript
    std::optional<IndexRange> tokenRange;        ///< of the words' tokens; no value if they aren't adjacent
    std::optional<IndexRange> baseTextUTF8Range; ///< position of `basePhrase` in the text, in bytes
    std::optional<double> startTime, endTime;    ///< seconds
    bool comparisonPassed = false;               ///< whether the term fits the audio better than `basePhrase`
    LegacyApplicationOutcome legacyOutcome{};    ///< the rescorer's decision; callers may make another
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
    std::optional<IndexRange> tokenRange; ///< position of its tokens; no value if they aren't adjacent
    std::optional<float> minConfidence;   ///< lowest confidence of its tokens
    bool operator==(const TimedWord&) const = default;
};
std::vector<TimedWord> buildWordTimings(std::span<const TokenTiming> tokens);

/// A term that may have been said in place of some words of the transcript.
struct CTCMatchCandidate {
    CandidateOrigin origin{};
    std::string originalPhrase = {};         ///< the transcript's words
    std::string vocabTerm = {};              ///< the term as the user wrote it
    std::optional<std::string> matchedAlias; ///< the term's alias that resembles the words, if any
    std::string searchedSpelling = {};       ///< what to search the audio for: the term or one of its aliases
    std::vector<int> vocabTokens;            ///< tokens of `searchedSpelling`
    float similarity = 0;
    std::vector<int> spanIndices = {}; ///< indices of the words, ascending
    std::optional<IndexRange> tokenRange;
    double spanStartTime = 0, spanEndTime = 0; ///< when the words were spoken, in seconds

    int spanLength() const { return int(spanIndices.size()); }
};

/// How well a term and the transcript's words fit the audio. Scores are mean log probabilities per token.
struct CTCMatchResult {
    bool shouldReplace = false;
    bool comparisonWasPerformed = false;
    float originalScore = 0;     ///< of the transcript's words
    float boostedVocabScore = 0; ///< of the term, including the bias towards terms
    /// The scores for CandidateEvidence, which only contains finite numbers.
    std::optional<float> rawVocabularyCTCScore = {}; ///< of the term, without the bias
    std::optional<float> rawOriginalCTCScore = {};   ///< `originalScore`
    std::optional<float> effectiveBoost = {};        ///< the bias
    std::string replacement = {};
    std::string reason = {};
    std::optional<IndexRange> acousticFrameRange = {}; ///< frames in which the term was heard
    std::optional<IndexRange> sourceFrameRange = {};   ///< frames of the transcript's words
};

/// Returns the value, or nothing if it is infinite or not a number.
template<class Number>
std::optional<Number> ifFinite(std::optional<Number> value) {
    return value && std::isfinite(*value) ? value : std::nullopt;
}

} // namespace Rescoring
} // namespace vantor
