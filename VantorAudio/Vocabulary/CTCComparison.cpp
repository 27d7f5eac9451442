#include "VantorAudio/Vocabulary/RescoringRules.h"
#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace vantor {

using Rescoring::CTCMatchCandidate;
using Rescoring::CTCMatchResult;
using Rescoring::ifFinite;
using Rescoring::wholeFrames;

namespace {

/// Returns how far the match's score is below the best possible one: that of the tokens that the model itself
/// finds most likely in the same frames. The score alone would depend on the model and the noise.
float gapToLikeliestTokens(const CtcDPAlgorithm::Match& match, std::span<const int> tokens,
                           CtcRows logProbs) {
    float bestSum = 0;
    for (int frame = match.startFrame; frame < match.endFrame; ++frame)
        bestSum += std::ranges::max(logProbs[std::size_t(frame)]);
    // The match's score is also a sum over these frames, divided by the number of the term's tokens.
    return bestSum / float(std::max(1, CtcDPAlgorithm::nonWildcardCount(tokens))) - match.score;
}

/// Returns whether the recogniser was certain of every word that the term would replace.
bool isConfident(const CTCMatchCandidate& candidate, std::span<const Rescoring::TimedWord> words) {
    return !candidate.spanIndices.empty() && std::ranges::all_of(candidate.spanIndices, [&](int index) {
        return words[std::size_t(index)].minConfidence.value_or(0) >=
               ContextBiasingConstants::confidentWordMinConfidence;
    });
}

/// Returns the frames of the words that the term would replace.
IndexRange framesOfWords(const CTCMatchCandidate& candidate, double frameDuration) {
    constexpr double tolerance = 0.001; // seconds, against rounding errors
    const int begin = wholeFrames(std::floor((candidate.spanStartTime + tolerance) / frameDuration));
    const int end = wholeFrames(std::ceil((candidate.spanEndTime - tolerance) / frameDuration));
    return {begin, std::max(begin, end)};
}

} // namespace

VocabularyRescorer::PhraseScore VocabularyRescorer::scorePhrase(const std::string& phrase, double startTime,
                                                                double endTime,
                                                                const Comparison& comparison) const {
    // Try the phrase as it is, and without outer punctuation, which the CTC model may not know or not hear.
    std::vector<std::string> bareWords;
    for (const std::string_view word : VocabularyText::words(phrase))
        bareWords.push_back(VocabularyText::withoutOuterPunctuation(word));
    const CtcRows logProbs = comparison.logProbs;
    const double frameDuration = comparison.frameDuration;
    const int margin = wholeFrames(comparison.marginSeconds / frameDuration);
    PhraseScore best;
    for (const std::string& text : {phrase, VocabularyText::joinedWords(bareWords)}) {
        const std::vector<int> tokens = ctcTokenizer_.encode(text);
        const auto match =
            spotter_.ctcWordSpotConstrained(logProbs, tokens, wholeFrames(startTime / frameDuration) - margin,
                                            wholeFrames(endTime / frameDuration) + margin);
        // The best score and the smallest gap may be those of different texts.
        best.score = std::max(best.score, match.score);
        const float gap = gapToLikeliestTokens(match, tokens, logProbs);
        if (gap < best.gapToLikeliestTokens) {
            best.gapToLikeliestTokens = gap;
            best.frames = {match.startFrame, match.endFrame};
        }
    }
    return best;
}

CTCMatchResult VocabularyRescorer::evaluateCTCMatch(const CTCMatchCandidate& candidate,
                                                    std::span<const Rescoring::TimedWord> words,
                                                    const Rescoring::RecognizedVocabularySpans& recognized,
                                                    const Comparison& comparison) const {
    const CtcRows logProbs = comparison.logProbs;
    // Where to search for the term. Leaves out neighbouring words that already are the term or a part of it.
    const auto window =
        Rescoring::protectedSearchWindow(candidate, words, recognized, comparison.frameDuration,
                                         int(logProbs.size()), comparison.marginSeconds);
    // If the term replaces "acme's", it becomes "Acme's", and the "'s" must be heard, too.
    const std::string inflectedTerm =
        VocabularyText::preservingPossessive(candidate.vocabTerm, candidate.originalPhrase);
    const std::string ending = inflectedTerm.substr(candidate.vocabTerm.size());
    const std::string spelling = candidate.searchedSpelling + ending;

    const auto spot = [&](std::span<const int> tokens) {
        return spotter_.ctcWordSpotConstrained(logProbs, tokens, window.frames.begin, window.frames.end);
    };
    std::vector<int> tokens = ending.empty() ? candidate.vocabTokens : ctcTokenizer_.encode(spelling);
    CtcDPAlgorithm::Match term = spot(tokens);
    // Also search for the term as the end of a longer word.
    if (std::vector<int> inner = ctcTokenizer_.encodeWithoutBoundary(spelling);
        !inner.empty() && inner != tokens)
        if (const auto match = spot(inner); match.score > term.score) {
            term = match;
            tokens = std::move(inner);
        }

    // The result if there is nothing to compare the term with. Then the term's score gets no boost.
    CTCMatchResult result{.originalScore = -std::numeric_limits<float>::infinity(),
                          .boostedVocabScore = term.score,
                          .rawVocabularyCTCScore = ifFinite(std::optional(term.score)),
                          .replacement = candidate.vocabTerm};
    if (candidate.originalPhrase.empty()) {
        result.reason = "Empty tokens for original phrase";
        return result;
    }
    const float originalScore =
        scorePhrase(candidate.originalPhrase, candidate.spanStartTime, candidate.spanEndTime, comparison)
            .score;

    // The term's score is boosted by the context biasing weight (cbw), except in two cases.
    float boost = config_.adaptiveCbw(comparison.cbw, int(tokens.size()));
    // 1. The term would appear twice in a row, though the words aren't nearly the same as the term.
    const bool isDoubtfulRepetition =
        window.createsAdjacentDuplicate && !Rescoring::isTextSupportedRepetition(candidate);
    // 2. The recogniser was certain of the words, and they don't look much like the term.
    const bool areWordsCertain = config_.confidentWordBiasGate && !Rescoring::isCloseSpelling(candidate) &&
                                 isConfident(candidate, words);
    if (isDoubtfulRepetition || areWordsCertain)
        boost = boost < 0 ? boost : 0; // a setting below 0 makes terms less likely, and still applies

    result.comparisonWasPerformed = true;
    result.originalScore = originalScore;
    result.boostedVocabScore = term.score + boost;
    const bool fitsBetter = originalScore < result.boostedVocabScore;
    // Two kinds of terms could win by the boost alone, and must be heard clearly without it: terms that were
    // proposed by their sound, although no word looks like them, and terms with letters that the model
    // doesn't know.
    constexpr float maxGap = 3; // on average, tokens may be exp(3) = 20 times less likely than the best ones
    const bool mustBeClear =
        candidate.origin == CandidateOrigin::spotterRescue || !ctcTokenizer_.canEncode(spelling);
    const bool isHeard = !mustBeClear || gapToLikeliestTokens(term, tokens, logProbs) <= maxGap;
    result.shouldReplace = fitsBetter && isHeard;
    // For CandidateEvidence, which only contains finite numbers.
    result.rawOriginalCTCScore = ifFinite(std::optional(originalScore));
    result.effectiveBoost = ifFinite(std::optional(boost));
    const auto phraseWords = VocabularyText::words(candidate.originalPhrase);
    result.replacement = VocabularyText::preserveCapitalization(
        phraseWords.empty() ? std::string_view(candidate.originalPhrase) : phraseWords[0], inflectedTerm);
    // The CTC model has scored both the term and the words.
    result.reason = fmt::format(
        "CTC-vs-CTC{}: '{}'={:.2f} {} '{}'={:.2f}{}", candidate.spanLength() < 2 ? "" : " (multi-word)",
        inflectedTerm, result.boostedVocabScore, fitsBetter ? ">" : "<=", candidate.originalPhrase,
        originalScore, fitsBetter && !isHeard ? ", but it isn't clearly audible" : "");
    const bool isFound = term.startFrame < term.endFrame;
    if (isFound) result.acousticFrameRange = IndexRange{term.startFrame, term.endFrame};
    result.sourceFrameRange = framesOfWords(candidate, comparison.frameDuration);
    return result;
}

} // namespace vantor
