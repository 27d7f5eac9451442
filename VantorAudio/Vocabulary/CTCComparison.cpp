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

/// Returns how much less likely the term's tokens are, on average, than the tokens that the model itself
/// finds best in the same frames. The result is 0 if they are the same. The score alone would depend on the
/// model and the noise.
float shortfall(const CtcDPAlgorithm::Match& match, std::span<const int> tokens, CtcRows logProbs) {
    float best = 0;
    for (int frame = match.startFrame; frame < match.endFrame; ++frame)
        best += std::ranges::max(logProbs[std::size_t(frame)]);
    return best / float(std::max(1, CtcDPAlgorithm::nonWildcardCount(tokens))) - match.score;
}

/// Returns whether the recogniser was certain of every word that the term would replace.
bool isConfident(const CTCMatchCandidate& candidate, std::span<const Rescoring::TimedWord> words) {
    return !candidate.spanIndices.empty() && std::ranges::all_of(candidate.spanIndices, [&](int index) {
        return words[std::size_t(index)].minConfidence.value_or(0) >=
               ContextBiasingConstants::confidentWordMinConfidence;
    });
}

/// Returns the frames of the words that the term would replace.
IndexRange sourceFrames(const CTCMatchCandidate& candidate, double frameDuration) {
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
    const auto& [logProbs, frameDuration, cbw, marginSeconds, minSimilarity] = comparison;
    const int margin = wholeFrames(marginSeconds / frameDuration);
    PhraseScore best;
    for (const std::string& text : {phrase, VocabularyText::joinedWords(bareWords)}) {
        const std::vector<int> tokens = ctcTokenizer_.encode(text);
        const auto match =
            spotter_.ctcWordSpotConstrained(logProbs, tokens, wholeFrames(startTime / frameDuration) - margin,
                                            wholeFrames(endTime / frameDuration) + margin);
        best.score = std::max(best.score, match.score);
        const float missing = shortfall(match, tokens, logProbs);
        if (!(missing < best.shortfall)) continue;
        best.shortfall = missing;
        best.frames = {match.startFrame, match.endFrame};
    }
    return best;
}

CTCMatchResult VocabularyRescorer::evaluateCTCMatch(const CTCMatchCandidate& candidate,
                                                    std::span<const Rescoring::TimedWord> words,
                                                    const Rescoring::RecognizedVocabularySpans& recognized,
                                                    const Comparison& comparison) const {
    const auto& [logProbs, frameDuration, cbw, marginSeconds, minSimilarity] = comparison;
    const auto window = Rescoring::protectedSearchWindow(candidate, words, recognized, frameDuration,
                                                         int(logProbs.size()), marginSeconds);
    const std::string replacement =
        VocabularyText::preservingPossessive(candidate.vocabTerm, candidate.originalPhrase);

    // For "Acme's", search for the "'s", too.
    const std::string spoken = candidate.spokenTerm + replacement.substr(candidate.vocabTerm.size());

    const auto spot = [&](std::span<const int> tokens) {
        return spotter_.ctcWordSpotConstrained(logProbs, tokens, window.frames.begin, window.frames.end);
    };
    std::vector<int> tokens =
        replacement == candidate.vocabTerm ? candidate.vocabTokens : ctcTokenizer_.encode(spoken);
    CtcDPAlgorithm::Match term = spot(tokens);
    // Also search for the term as the end of a longer word.
    if (std::vector<int> inner = ctcTokenizer_.encodeWithoutBoundary(spoken);
        !inner.empty() && inner != tokens)
        if (const auto match = spot(inner); match.score > term.score) {
            term = match;
            tokens = std::move(inner);
        }

    CTCMatchResult result{.originalScore = -std::numeric_limits<float>::infinity(),
                          .boostedVocabScore = term.score,
                          .rawVocabularyCTCScore = ifFinite(std::optional(term.score)),
                          .replacement = candidate.vocabTerm};
    if (candidate.originalPhrase.empty()) {
        result.reason = "Empty tokens for original phrase";
        return result;
    }
    const float original =
        scorePhrase(candidate.originalPhrase, candidate.spanStartTime, candidate.spanEndTime, comparison)
            .score;

    // The term's score is boosted, except in two cases: the term would then appear twice in a row, or the
    // recogniser was certain of the words. If the words look much like the term, it is boosted even so.
    float boost = config_.adaptiveCbw(cbw, int(tokens.size()));
    if ((window.createsAdjacentDuplicate && !Rescoring::isTextSupportedRepetition(candidate)) ||
        (config_.confidentWordBiasGate && !Rescoring::isCloseSpelling(candidate) &&
         isConfident(candidate, words)))
        boost = boost < 0 ? boost : 0;

    result.comparisonWasPerformed = true;
    result.originalScore = original;
    result.boostedVocabScore = term.score + boost;
    const bool fitsBetter = original < result.boostedVocabScore;
    // A term that was proposed by its sound alone has no evidence in the text. A term with letters that the
    // model doesn't know fits any word equally badly. Both must be heard clearly, even without the boost:
    // their score may be at most `maxShortfall` below the best possible one. As a logarithm, 3 stands for a
    // twentieth of the probability.
    constexpr float maxShortfall = 3;
    const bool lacksEvidence =
        (candidate.origin == CandidateOrigin::spotterRescue || !ctcTokenizer_.canEncode(spoken)) &&
        !(shortfall(term, tokens, logProbs) <= maxShortfall);
    result.shouldReplace = fitsBetter && !lacksEvidence;
    result.rawOriginalCTCScore = ifFinite(std::optional(original));
    result.effectiveBoost = ifFinite(std::optional(boost));
    const auto phraseWords = VocabularyText::words(candidate.originalPhrase);
    result.replacement = VocabularyText::preserveCapitalization(
        phraseWords.empty() ? std::string_view(candidate.originalPhrase) : phraseWords[0], replacement);
    result.reason = fmt::format("CTC-vs-CTC{}: '{}'={:.2f} {} '{}'={:.2f}{}",
                                candidate.spanLength() < 2 ? "" : " (multi-word)", replacement,
                                result.boostedVocabScore, fitsBetter ? ">" : "<=", candidate.originalPhrase,
                                original, fitsBetter && lacksEvidence ? ", but it isn't heard" : "");
    if (term.startFrame < term.endFrame)
        result.acousticFrameRange = IndexRange{term.startFrame, term.endFrame};
    result.sourceFrameRange = sourceFrames(candidate, frameDuration);
    return result;
}

} // namespace vantor
