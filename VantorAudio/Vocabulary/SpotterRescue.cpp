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

/// Returns the words that a term can replace. Usually, these are the first such words at the time of the
/// term, as long as they are consecutive. If there are none, returns the word whose middle is nearest to that
/// of the term, if it is near enough. Returns an empty range if that can't be replaced either.
IndexRange wordsAt(std::span<const TimedWord> words, const std::vector<float>& requiredScores,
                   const CtcKeywordSpotter::KeywordDetection& term) {
    constexpr double fallbackRadius = 0.5; // seconds
    const double start = term.startTime, end = term.endTime;
    const auto canReplace = [&](int index) { return term.score >= requiredScores[std::size_t(index)]; };
    if (words.empty() || !(start < end)) return {};
    IndexRange run;
    for (int i = 0; i < int(words.size()) && words[std::size_t(i)].startTime <= end; ++i) {
        if (words[std::size_t(i)].endTime < start || !canReplace(i)) continue;
        if (run.isEmpty()) run = {i, i};
        if (run.end == i) ++run.end;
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

/// Returns the score that a term needs to replace each word: infinity if the word must stay, minus infinity
/// if any term may replace it. A word must stay if the CTC model hears it, too. There is one exception: of
/// two words for the same sound, one is wrong, as in "two two" for "two twelve". A term may replace these if
/// it scores about as high.
std::vector<float> requiredScores(std::span<const TimedWord> words, const VocabularyRescorer& rescorer,
                                  const VocabularyRescorer::Comparison& comparison) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    constexpr float tolerance = 0.1f; // the model may split the word into other tokens
    std::vector<VocabularyRescorer::PhraseScore> phraseScores;
    std::map<IndexRange, int> wordsInFrames;
    for (const TimedWord& word : words) {
        phraseScores.push_back(rescorer.scorePhrase(word.word, word.startTime, word.endTime, comparison));
        if (phraseScores.back().shortfall <= tolerance) ++wordsInFrames[phraseScores.back().frames];
    }
    std::vector<float> scores;
    for (const auto& [score, shortfall, frames] : phraseScores)
        // Either the model doesn't hear the word, or two words claim the same sound, or the word is correct.
        scores.push_back(!(shortfall <= tolerance)   ? -infinity
                         : wordsInFrames[frames] > 1 ? score - tolerance
                                                     : infinity);
    return scores;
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
    const std::vector<float> required = requiredScores(words, rescorer, comparison);
    std::vector<DetectedTerm> terms;
    std::set<std::pair<std::string, IndexRange>> seen;
    for (const auto& detection : detections) {
        const IndexRange span = wordsAt(words, required, detection);
        if (!span.isEmpty() && seen.emplace(detection.term->textLowercased, span).second)
            terms.push_back({detection.term, span});
    }
    return terms;
}

} // namespace vantor::Rescoring
