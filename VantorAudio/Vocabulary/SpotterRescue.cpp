#include "VantorAudio/Vocabulary/SpotterRescue.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>
#include <string>
#include <utility>

namespace vantor::Rescoring {

namespace {

/// The first run of doubtful words that touch a stretch of time, or else the word that is nearest to its
/// middle, if it is doubtful.
IndexRange wordsAt(std::span<const TimedWord> words, const std::vector<bool>& isDoubtful, double start,
                   double end) {
    constexpr double fallbackRadius = 0.5; // seconds
    if (words.empty() || !(start < end)) return {};
    IndexRange run;
    for (int i = 0; i < int(words.size()) && words[std::size_t(i)].startTime <= end; ++i) {
        if (words[std::size_t(i)].endTime < start || !isDoubtful[std::size_t(i)]) continue;
        if (run.isEmpty()) run = {i, i};
        if (run.end == i) ++run.end;
    }
    if (!run.isEmpty()) return run;
    const auto distance = [&](const TimedWord& word) {
        return std::abs((word.startTime + word.endTime) / 2 - (start + end) / 2);
    };
    const auto nearest = std::ranges::min_element(words, {}, distance);
    const int index = int(nearest - words.begin());
    return distance(*nearest) <= fallbackRadius && isDoubtful[std::size_t(index)]
               ? IndexRange{index, index + 1}
               : IndexRange{};
}

} // namespace

std::vector<HeardTerm> termsHeardInPlaceOfWords(std::span<const TimedWord> words,
                                                const VocabularyRescorer& rescorer,
                                                const VocabularyRescorer::Comparison& comparison) {
    constexpr float minScore = -10;
    auto detections = rescorer.spotter().spotKeywordsFromLogProbs(
        comparison.logProbs, comparison.frameDuration, rescorer.vocabulary(), minScore);
    if (detections.empty()) return {};
    std::ranges::stable_sort(detections, std::greater(), &CtcKeywordSpotter::KeywordDetection::score);
    std::vector<bool> isDoubtful;
    for (const TimedWord& word : words) isDoubtful.push_back(!rescorer.isHeard(word, comparison));
    std::vector<HeardTerm> heard;
    std::set<std::pair<std::string, IndexRange>> seen;
    for (const auto& detection : detections) {
        const IndexRange span = wordsAt(words, isDoubtful, detection.startTime, detection.endTime);
        if (!span.isEmpty() && seen.emplace(detection.term->textLowercased, span).second)
            heard.push_back({detection.term, span});
    }
    return heard;
}

} // namespace vantor::Rescoring
