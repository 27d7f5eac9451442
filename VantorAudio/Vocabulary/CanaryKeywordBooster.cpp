#include "VantorAudio/Vocabulary/CanaryKeywordBooster.h"

#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Vocabulary/ContextBiasingConstants.h"
#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace vantor {

using Detection = CtcKeywordSpotter::KeywordDetection;
using Words = std::vector<std::string>;

namespace {

Words wordsOf(std::string_view text) {
    const auto pieces = VocabularyText::words(text);
    return {pieces.begin(), pieces.end()};
}

/// Returns the text in lower case, without punctuation.
std::string normalize(std::string_view text) {
    std::u32string letters = platform::utf8::codePoints(platform::text::lowercased(text));
    std::erase_if(letters, platform::codepoints::isPunctuation);
    return platform::utf8::fromCodePoints(letters);
}

/// Returns the best detection of each term. Drops those below `minScore`.
std::vector<Detection> bestOfEachTerm(std::vector<Detection> detections, float minScore) {
    std::vector<Detection> best;
    for (Detection& detection : detections) {
        if (!(detection.score >= minScore)) continue;
        const auto sameTerm =
            std::ranges::find(best, detection.term->textLowercased,
                              [](const Detection& other) { return other.term->textLowercased; });
        if (sameTerm == best.end())
            best.push_back(std::move(detection));
        else if (detection.score > sameTerm->score)
            *sameTerm = std::move(detection);
    }
    return best;
}

struct WordMatch {
    std::size_t first; ///< the first word
    float similarity;
};
/// Returns the `count` consecutive words that are most similar to the term, or nothing if there are too few
/// words.
std::optional<WordMatch> mostSimilarWords(const Words& words, std::size_t count, const std::string& term) {
    std::optional<WordMatch> best;
    for (std::size_t first = 0; first + count <= words.size(); ++first) {
        const std::string phrase = VocabularyText::joinedWords(std::span(words).subspan(first, count));
        const float similarity = VocabularyText::stringSimilarity(normalize(phrase), term);
        if (!best || similarity > best->similarity) best = {first, similarity};
    }
    return best;
}

} // namespace

CanaryKeywordBooster CanaryKeywordBooster::load(const Settings& settings) {
    const CtcModels models = CtcModels::downloadAndLoad(CtcModelVariant::ctc110m);
    return {
        {models, ContextBiasingConstants::defaultBlankId}, CtcTokenizer::load(*models.directory), settings};
}

CanaryKeywordBooster::Result CanaryKeywordBooster::boost(const std::string& transcript,
                                                         std::span<const float> audioSamples,
                                                         CustomVocabularyContext vocabulary) const {
    for (CustomVocabularyTerm& term : vocabulary.terms)
        if (!term.ctcTokenIds || term.ctcTokenIds->empty()) term.ctcTokenIds = tokenizer_.encodeTerm(term);
    auto spotted = spotter_.spotKeywordsWithLogProbs(audioSamples, vocabulary, settings_.minScore);
    std::vector<Detection> candidates = bestOfEachTerm(std::move(spotted.detections), settings_.minScore);
    Result result{transcript, {}, {}};
    if (candidates.empty()) return result;
    for (const Detection& candidate : candidates) result.detected.push_back(candidate.term->text);
    std::ranges::sort(result.detected);

    // Begin with the terms that have the most words, because shorter ones may be part of them.
    std::ranges::stable_sort(candidates, std::greater(), [](const Detection& candidate) {
        return std::pair(wordsOf(candidate.term->text).size(), candidate.score);
    });
    const double duration =
        std::max(double(audioSamples.size()) / ASRConstants::sampleRate, 0.001); // seconds
    Words words = wordsOf(transcript);
    for (const Detection& candidate : candidates) {
        const CustomVocabularyTerm& term = *candidate.term;
        const std::string text = platform::text::lowercased(VocabularyText::joinedWords(words));
        if (text.find(term.textLowercased) != text.npos) continue;
        const Words termWords = wordsOf(term.text);
        const std::size_t count = termWords.size();
        if (count == 0) continue;
        const auto best = mostSimilarWords(words, count, term.textLowercased);
        // Words that resemble the term too little are other words. From `maxSimilarity` on, they already are
        // the term, apart from details such as punctuation. In both cases, they stay.
        const bool isReplacing =
            best && best->similarity >= settings_.minSimilarity && best->similarity < settings_.maxSimilarity;
        std::size_t position = 0;
        if (isReplacing) {
            position = best->first;
            const auto first = words.begin() + std::ptrdiff_t(position);
            words.erase(first, first + std::ptrdiff_t(count));
        } else if (settings_.insertOnMiss && candidate.score >= settings_.insertScoreFloor &&
                   !words.empty()) {
            // Without timestamps, estimate the position: a term heard after half the time goes after half of
            // the words.
            const double share = std::clamp(candidate.startTime / duration, 0.0, 1.0);
            position = std::size_t(std::round(share * double(words.size())));
        } else {
            continue;
        }
        words.insert(words.begin() + std::ptrdiff_t(position), termWords.begin(), termWords.end());
        result.applied.push_back(term.text);
    }
    result.text = VocabularyText::joinedWords(words);
    return result;
}

} // namespace vantor
