#include "VantorAudio/Vocabulary/SpotterRescue.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <map>
#include <set>
#include <string>
#include <utility>

namespace vantor::Rescoring {

namespace {

/// Returns the words that a term can replace: the first run of replaceable words that were spoken while the
/// term was heard. If there are none, returns the word that is nearest in time. Returns an empty range if
/// this word is too far away or can't be replaced either. `requiredScores` are the scores that a term needs
/// to replace each word.
IndexRange replaceableWordsAt(std::span<const TimedWord> words, const std::vector<float>& requiredScores,
                              const CtcKeywordSpotter::KeywordDetection& term) {
    constexpr double fallbackRadius = 0.5; // seconds
    const double start = term.startTime, end = term.endTime;
    const auto canReplace = [&](int index) { return term.score >= requiredScores[std::size_t(index)]; };
    if (words.empty() || !(start < end)) return {};
    IndexRange run;
    for (int i = 0; i < int(words.size()) && words[std::size_t(i)].startTime <= end; ++i) {
        if (words[std::size_t(i)].endTime < start || !canReplace(i)) continue;
        if (run.isEmpty())
            run = {i, i + 1};
        else if (run.end == i)
            ++run.end;
    }
    if (!run.isEmpty()) return run;
    const auto distance = [&](const TimedWord& word) {
        return std::abs((word.startTime + word.endTime) / 2 - (start + end) / 2);
    };
    const auto nearest = std::ranges::min_element(words, {}, distance);
    const int index = int(nearest - words.begin());
    return distance(*nearest) <= fallbackRadius && canReplace(index) ? IndexRange{index, index + 1}
                                                                     : IndexRange{};
}

/// Returns for each word the score that a term needs to replace it. If the CTC model hears the word, too, it
/// is correct and can't be replaced.
///
/// But the model may find two words of the transcript in the same frames. For example, if someone says "two
/// twelve", and the transcript is "two two", the model finds both words where the first was said. One of the
/// words must be wrong, but which one is unclear. So a term that scores about as high may replace either.
std::vector<float> scoresNeededToReplace(std::span<const TimedWord> words, const VocabularyRescorer& rescorer,
                                         const VocabularyRescorer::Comparison& comparison) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    // The likeliest tokens may spell the same word in other pieces, with a slightly different score.
    constexpr float tolerance = 0.1f;
    std::vector<VocabularyRescorer::PhraseScore> phraseScores;
    std::map<IndexRange, int> wordsInFrames;
    for (const TimedWord& word : words) {
        phraseScores.push_back(rescorer.scorePhrase(word.word, word.startTime, word.endTime, comparison));
        if (phraseScores.back().gapToLikeliestTokens <= tolerance)
            ++wordsInFrames[phraseScores.back().frames];
    }
    std::vector<float> needed;
    for (const auto& [score, gapToLikeliestTokens, frames] : phraseScores) {
        const bool isHeard = gapToLikeliestTokens <= tolerance;
        if (!isHeard)
            needed.push_back(-infinity); // any term may replace the word
        else if (wordsInFrames[frames] > 1)
            needed.push_back(score - tolerance);
        else
            needed.push_back(infinity); // no term may replace it
    }
    return needed;
}

} // namespace

std::vector<DetectedTerm> findMisheardTerms(std::span<const TimedWord> words,
                                            const VocabularyRescorer& rescorer,
                                            const VocabularyRescorer::Comparison& comparison) {
    constexpr float minScore = -10; // mean log probability per token
    auto detections = rescorer.spotter().spotKeywordsFromLogProbs(
        comparison.logProbs, comparison.frameDuration, rescorer.vocabulary(), minScore);
    if (detections.empty()) return {};
    std::ranges::stable_sort(detections, std::greater(), &CtcKeywordSpotter::KeywordDetection::score);
    const std::vector<float> requiredScores = scoresNeededToReplace(words, rescorer, comparison);
    std::vector<DetectedTerm> terms;
    std::set<std::pair<std::string, IndexRange>> seen;
    for (const auto& detection : detections) {
        const IndexRange span = replaceableWordsAt(words, requiredScores, detection);
        if (!span.isEmpty() && seen.emplace(detection.term->textLowercased, span).second)
            terms.push_back({detection.term, span});
    }
    return terms;
}

} // namespace vantor::Rescoring
