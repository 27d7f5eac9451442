#include "VantorAudio/Vocabulary/RescoringPass.h"
#include "VantorAudio/Vocabulary/RescoringRules.h"

#include <algorithm>
#include <cmath>

namespace vantor {

using Rescoring::TimedWord;

namespace {

/// The first run of words that overlap a stretch of time, or else the one that is nearest to its middle.
IndexRange wordsAt(std::span<const TimedWord> words, double start, double end, double fallbackRadius) {
    if (words.empty() || !(start < end)) return {};
    IndexRange run;
    for (int i = 0; i < int(words.size()); ++i) {
        const TimedWord& word = words[std::size_t(i)];
        if (word.endTime < start) continue;
        if (word.startTime > end || (!run.isEmpty() && run.end != i)) break;
        if (run.isEmpty()) run.begin = i;
        run.end = i + 1;
    }
    if (!run.isEmpty()) return run;
    const auto distance = [&](const TimedWord& word) {
        return std::abs((word.startTime + word.endTime) / 2 - (start + end) / 2);
    };
    const auto nearest = std::ranges::min_element(words, {}, distance);
    const int index = int(nearest - words.begin());
    return distance(*nearest) <= fallbackRadius ? IndexRange{index, index + 1} : IndexRange{};
}

} // namespace

void RescoringPass::collectSpotterAnchoredCandidates() {
    constexpr float minScore = -10;
    constexpr double fallbackRadius = 0.5; // seconds
    auto detections = rescorer_.spotter().spotKeywordsFromLogProbs(
        comparison_.logProbs, comparison_.frameDuration, rescorer_.vocabulary(), minScore);
    std::ranges::stable_sort(detections, std::greater(), &CtcKeywordSpotter::KeywordDetection::score);
    std::set<std::pair<std::string, IndexRange>> seen;
    for (const auto& detection : detections) {
        const auto term = usable(detection.term);
        const IndexRange span = wordsAt(words_, detection.startTime, detection.endTime, fallbackRadius);
        const int length = span.end - span.begin;
        if (!term || length < 1 || length > int(phrases_.size()) ||
            !seen.emplace(detection.term.textLowercased, span).second)
            continue;
        const Phrase& words = phrase(span.begin, length);
        // Live text may begin with the sign behind a word that it left to the window before.
        if (words.normalized.empty() || readsAsVocabulary(*term, words) ||
            rescorer_.isVocabulary(words.normalized))
            continue;
        bool isCommon = true;
        for (int i = span.begin; i < span.end; ++i) isCommon &= Rescoring::isStopword(phrase(i).normalized);
        if (isCommon) continue;
        const Likeness best = mostSimilar(term->forms, FormKind::any, words.letters);
        const auto& config = rescorer_.config();
        const float floor = std::max(detection.term.minSimilarity.value_or(0),
                                     length == 1 ? config.spotterRescueMinSimilarity
                                                 : config.spotterRescueMultiWordMinSimilarity);
        if (best.similarity >= floor) complete(CandidateOrigin::spotterRescue, *term, span, best);
    }
}

} // namespace vantor
