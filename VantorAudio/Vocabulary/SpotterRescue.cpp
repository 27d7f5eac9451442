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

/// Returns the words that a term can replace: the first run of replaceable words that were spoken at the same
/// time. If there are none, returns the word that is nearest in time. Returns an empty range if this word is
/// too far away or can't be replaced either.
IndexRange wordsAt(std::span<const TimedWord> words, const std::vector<float>& scoresToReplace,
                   const CtcKeywordSpotter::KeywordDetection& term) {
    constexpr double fallbackRadius = 0.5; // seconds
    const double start = term.startTime, end = term.endTime;
    const auto canReplace = [&](int index) { return term.score >= scoresToReplace[std::size_t(index)]; };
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
/// But the model may hear two words in the same frames. If someone says "two twelve", and the transcript is
/// "two two", it finds the only "two" for each of them. One of the words is then wrong, and a term that
/// scores about as high may replace either.
std::vector<float> neededScores(std::span<const TimedWord> words, const VocabularyRescorer& rescorer,
                                const VocabularyRescorer::Comparison& comparison) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    // The scores differ slightly if the model splits the word into other tokens.
    constexpr float tolerance = 0.1f;
    std::vector<VocabularyRescorer::PhraseScore> phraseScores;
    std::map<IndexRange, int> wordsInFrames;
    for (const TimedWord& word : words) {
        phraseScores.push_back(rescorer.scorePhrase(word.word, word.startTime, word.endTime, comparison));
        if (phraseScores.back().gapToBest <= tolerance) ++wordsInFrames[phraseScores.back().frames];
    }
    std::vector<float> needed;
    for (const auto& [score, gapToBest, frames] : phraseScores) {
        const bool isHeard = gapToBest <= tolerance;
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
    const std::vector<float> scoresToReplace = neededScores(words, rescorer, comparison);
    std::vector<DetectedTerm> terms;
    std::set<std::pair<std::string, IndexRange>> seen;
    for (const auto& detection : detections) {
        const IndexRange span = wordsAt(words, scoresToReplace, detection);
        if (!span.isEmpty() && seen.emplace(detection.term->textLowercased, span).second)
            terms.push_back({detection.term, span});
    }
    return terms;
}

} // namespace vantor::Rescoring
