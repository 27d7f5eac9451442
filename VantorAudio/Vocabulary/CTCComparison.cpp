#include "VantorAudio/Vocabulary/RescoringRules.h"
#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace vantor {

using Rescoring::CTCMatchCandidate;
using Rescoring::CTCMatchResult;
using Rescoring::finite;
using Rescoring::wholeFrames;

namespace {

/// Whether the recogniser was certain of every word.
bool isConfident(const CTCMatchCandidate& candidate, std::span<const Rescoring::TimedWord> words) {
    return !candidate.spanIndices.empty() && std::ranges::all_of(candidate.spanIndices, [&](int index) {
        return words[std::size_t(index)].minConfidence.value_or(0) >=
               ContextBiasingConstants::confidentWordMinConfidence;
    });
}

/// Where the words themselves stand.
IndexRange sourceFrames(const CTCMatchCandidate& candidate, double frameDuration) {
    constexpr double tolerance = 0.001; // seconds
    const int begin = wholeFrames(std::floor((candidate.spanStartTime + tolerance) / frameDuration));
    const int end = wholeFrames(std::ceil((candidate.spanEndTime - tolerance) / frameDuration));
    return {begin, std::max(begin, end)};
}

} // namespace

CTCMatchResult VocabularyRescorer::evaluateCTCMatch(const CTCMatchCandidate& candidate,
                                                    std::span<const Rescoring::TimedWord> words,
                                                    const Rescoring::RecognizedVocabularySpans& recognized,
                                                    const Comparison& comparison) const {
    const auto& [logProbs, frameDuration, cbw, marginSeconds, minSimilarity] = comparison;
    const auto window = Rescoring::protectedSearchWindow(candidate, words, recognized, frameDuration,
                                                         int(logProbs.size()), marginSeconds);
    const std::string replacement =
        VocabularyText::preservingPossessive(candidate.vocabTerm, candidate.originalPhrase);

    const auto look = [&](std::span<const int> tokens) {
        return spotter_.ctcWordSpotConstrained(logProbs, tokens, window.frames.begin, window.frames.end);
    };
    std::vector<int> tokens =
        replacement == candidate.vocabTerm ? candidate.vocabTokens : ctcTokenizer_.encode(replacement);
    CtcDPAlgorithm::Match term = look(tokens);
    // The model may have heard it as the rest of a word.
    if (std::vector<int> inner = ctcTokenizer_.encodeWithoutBoundary(replacement);
        !inner.empty() && inner != tokens)
        if (const auto match = look(inner); match.score > term.score) {
            term = match;
            tokens = std::move(inner);
        }

    CTCMatchResult result{.originalScore = -std::numeric_limits<float>::infinity(),
                          .boostedVocabScore = term.score,
                          .rawVocabularyCTCScore = finite(std::optional(term.score)),
                          .replacement = candidate.vocabTerm};
    const std::vector<int> originalTokens = ctcTokenizer_.encode(candidate.originalPhrase);
    if (originalTokens.empty()) {
        result.reason = "Empty tokens for original phrase";
        return result;
    }
    const int margin = wholeFrames(marginSeconds / frameDuration);
    const auto scoreOf = [&](std::span<const int> wordTokens) {
        return spotter_
            .ctcWordSpotConstrained(logProbs, wordTokens,
                                    wholeFrames(candidate.spanStartTime / frameDuration) - margin,
                                    wholeFrames(candidate.spanEndTime / frameDuration) + margin)
            .score;
    };
    // Signs around the words may be unknown to the CTC model, or not heard by it: no fault of the words.
    const std::vector<int> bareTokens =
        ctcTokenizer_.encode(VocabularyText::withoutOuterPunctuation(candidate.originalPhrase));
    const float original = std::max(scoreOf(originalTokens), scoreOf(bareTokens));

    float boost = config_.adaptiveCbw(cbw, int(tokens.size()));
    if ((window.createsAdjacentDuplicate && !Rescoring::isTextSupportedRepetition(candidate)) ||
        (config_.confidentWordBiasGate && !Rescoring::isCloseSpelling(candidate) &&
         isConfident(candidate, words)))
        boost = boost < 0 ? boost : 0;

    result.comparisonWasPerformed = true;
    result.originalScore = original;
    result.boostedVocabScore = term.score + boost;
    result.shouldReplace = original < result.boostedVocabScore;
    result.rawOriginalCTCScore = finite(std::optional(original));
    result.effectiveBoost = finite(std::optional(boost));
    const auto phraseWords = VocabularyText::words(candidate.originalPhrase);
    result.replacement = VocabularyText::preserveCapitalization(
        phraseWords.empty() ? std::string_view(candidate.originalPhrase) : phraseWords[0], replacement);
    result.reason =
        fmt::format("CTC-vs-CTC{}: '{}'={:.2f} {} '{}'={:.2f}",
                    candidate.spanLength() < 2 ? "" : " (multi-word)", replacement, result.boostedVocabScore,
                    result.shouldReplace ? ">" : "<=", candidate.originalPhrase, original);
    if (term.startFrame < term.endFrame)
        result.acousticFrameRange = IndexRange{term.startFrame, term.endFrame};
    result.sourceFrameRange = sourceFrames(candidate, frameDuration);
    return result;
}

} // namespace vantor
