#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include "Platform/Text/Characters.h"
#include "VantorAudio/Vocabulary/RescoringPass.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_map>

namespace vantor {

using Rescoring::TimedWord;

std::vector<TimedWord> Rescoring::buildWordTimings(std::span<const TokenTiming> tokens) {
    std::vector<TimedWord> words;
    for (WordWithTokens& word : joinTokensIntoWords(tokens)) {
        const IndexRange range{word.tokens.front(), word.tokens.back() + 1};
        float confidence = std::numeric_limits<float>::infinity();
        for (const int index : word.tokens) {
            const float next = tokens[std::size_t(index)].confidence;
            // The word's confidence is the lowest one, or NaN if any of them is NaN.
            if (next < confidence || std::isnan(next)) confidence = next;
        }
        const bool areTokensAdjacent = range.end - range.begin == int(word.tokens.size());
        words.push_back({.word = std::move(word.timing.word),
                         .startTime = word.timing.startTime,
                         .endTime = word.timing.endTime,
                         .tokenRange = areTokensAdjacent ? std::optional(range) : std::nullopt,
                         .minConfidence = ifFinite(std::optional(confidence))});
    }
    return words;
}

const VocabularyRescorer::Config& VocabularyRescorer::Config::standard() {
    static const Config instance{
        .shortTermCbwTaperPivot = ContextBiasingConstants::defaultShortTermCbwTaperPivot(),
        .shortTermCbwTaperExponent = ContextBiasingConstants::defaultShortTermCbwTaperExponent(),
        .spotterRescueMinSimilarity = ContextBiasingConstants::defaultSpotterRescueMinSimilarity(),
        .spotterRescueMultiWordMinSimilarity =
            ContextBiasingConstants::defaultSpotterRescueMultiWordMinSimilarity(),
        .spotterRescueEnabled = ContextBiasingConstants::defaultSpotterRescueEnabled()};
    return instance;
}

/// "Cbw" is the context biasing weight, which favours terms. It "tapers" (shrinks) for terms with fewer
/// tokens than the "pivot".
float VocabularyRescorer::Config::adaptiveCbw(float baseCbw, int tokenCount) const {
    if (!useAdaptiveThresholds) return baseCbw; // despite its name, this setting is about the weight
    if (shortTermCbwTaperPivot > 1 && tokenCount < shortTermCbwTaperPivot)
        return baseCbw * std::pow(float(std::max(tokenCount, 1)) / float(shortTermCbwTaperPivot),
                                  shortTermCbwTaperExponent);
    // Each doubling of the token count adds 30 % to the bias.
    if (tokenCount > referenceTokenCount)
        return baseCbw * (1 + 0.3f * std::log2(float(tokenCount) / float(referenceTokenCount)));
    return baseCbw;
}

VocabularyRescorer VocabularyRescorer::create(CtcKeywordSpotter spotter, CustomVocabularyContext vocabulary,
                                              const Config& config, const platform::Path& ctcModelDirectory,
                                              Search search) {
    return {std::move(spotter), std::move(vocabulary), config, CtcTokenizer::load(ctcModelDirectory), search};
}

VocabularyRescorer::VocabularyRescorer(CtcKeywordSpotter spotter, CustomVocabularyContext vocabulary,
                                       const Config& config, CtcTokenizer tokenizer, Search search)
    : spotter_(std::move(spotter)),
      vocabulary_(std::move(vocabulary)),
      config_(config),
      ctcTokenizer_(std::move(tokenizer)),
      search_(search) {
    // Terms that differ only in case share their aliases.
    using Texts = std::vector<std::string>;
    std::unordered_map<std::string, Texts, platform::text::Hash, platform::text::Equal> aliases;
    for (const CustomVocabularyTerm& term : vocabulary_.terms) {
        Texts& pool = aliases[term.textLowercased];
        pool.insert(pool.end(), term.aliases.begin(), term.aliases.end());
    }
    for (const CustomVocabularyTerm& term : vocabulary_.terms) {
        Forms forms = VocabularyText::normalizedForms(term.text, aliases[term.textLowercased]);
        for (const auto& form : forms) vocabularyNormalizedSet_.insert(form.normalized);
        normalizedTermForms_.insert_or_assign({term.text, term.aliases}, std::move(forms));
    }
    if (search_ == Search::byWordInTree) bkTree_.emplace(vocabulary_.terms);
}

const VocabularyRescorer::Forms& VocabularyRescorer::formsOf(const CustomVocabularyTerm& term) const {
    return normalizedTermForms_.at({term.text, term.aliases});
}

RescoreOutput VocabularyRescorer::ctcTokenRescore(const std::string& transcript,
                                                  std::span<const TokenTiming> tokenTimings,
                                                  const Comparison& comparison) const {
    const std::vector<TimedWord> words = Rescoring::buildWordTimings(tokenTimings);
    if (words.empty() || comparison.logProbs.empty() || !(comparison.frameDuration > 0))
        return {.text = transcript};
    RescoringPass pass(*this, words, comparison);
    pass.propose(search_);
    return pass.finalizeReplacements();
}

CandidateEvidenceOutput
VocabularyRescorer::ctcTokenEvaluateCandidates(const std::string& transcript,
                                               std::span<const TokenTiming> tokenTimings,
                                               const Comparison& comparison) const {
    const std::vector<TimedWord> words = Rescoring::buildWordTimings(tokenTimings);
    Rescoring::CandidateEvidenceCollector evidence(transcript, words);
    if (!words.empty() && !comparison.logProbs.empty() && comparison.frameDuration > 0) {
        RescoringPass pass(*this, words, comparison, &evidence);
        pass.propose(search_);
        pass.finalizeReplacements(); // adds all proposals to `evidence`
    }
    return std::move(evidence).output();
}

bool VocabularyRescorer::hasCTCRescoringCandidates(std::span<const TokenTiming> tokenTimings,
                                                   float minSimilarity) const {
    if (vocabulary_.terms.empty() || tokenTimings.empty()) return false;
    if (search_ == Search::byTerm && searchesAudioForTerms()) return true; // the audio may contain any term
    const std::vector<TimedWord> words = Rescoring::buildWordTimings(tokenTimings);
    RescoringPass pass(*this, words, {.minSimilarity = minSimilarity});
    pass.propose(search_);
    return pass.hasProposals();
}

} // namespace vantor
