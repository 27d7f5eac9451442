#include "VantorAudio/Vocabulary/VocabularyBoostingSession.h"

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/AsrModelsError.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <set>
#include <utility>

namespace vantor {

namespace {

const AppLogger& logger() {
    static const AppLogger instance("VocabBoosting");
    return instance;
}

bool hasCtcTokens(const CustomVocabularyTerm& term) { return term.ctcTokenIds && !term.ctcTokenIds->empty(); }

/// Adds missing tokens, and drops terms that can't be searched for.
CustomVocabularyContext withCtcTokens(CustomVocabularyContext vocabulary, const platform::Path& modelFolder) {
    if (!std::ranges::all_of(vocabulary.terms, hasCtcTokens)) {
        const CtcTokenizer tokenizer = CtcTokenizer::load(modelFolder);
        int tokenized = 0;
        std::vector<std::string> dropped;
        for (CustomVocabularyTerm& term : vocabulary.terms) {
            if (hasCtcTokens(term)) continue;
            term.ctcTokenIds = tokenizer.encodeTerm(term);
            if (hasCtcTokens(term))
                ++tokenized;
            else
                dropped.push_back(term.text);
        }
        std::erase_if(vocabulary.terms, std::not_fn(hasCtcTokens));
        logger().info(fmt::format("Tokenized {} vocabulary term(s) with the CTC tokenizer", tokenized));
        for (const std::string& text : dropped)
            logger().warning(fmt::format("Vocabulary term '{}' produced no CTC tokens; dropped", text));
    }
    if (vocabulary.terms.empty())
        logger().warning("Vocabulary boosting configured with no usable terms; rescoring will be a no-op");
    return vocabulary;
}

platform::Path folderOf(const CtcModels& models) {
    return models.directory.value_or(CtcModels::defaultCacheDirectory(models.variant));
}

CtcKeywordSpotter spotterOf(const CtcModels& models) {
    if (models.vocabulary.empty()) throw AsrModelsError::loadingFailed("CTC vocabulary is empty");
    const int blankId = int(models.vocabulary.size()); // the blank follows the last token of the vocabulary
    return {models, blankId};
}

} // namespace

const VocabularyRescorer::Config& VocabularyBoostingSession::itnDefaultConfig() {
    // Despite the name, these settings don't concern inverse text normalisation (ITN). They differ from the
    // standard settings in two ways: a term doesn't replace words only because it was heard, but the words
    // must also resemble it. And a term keeps its bias even if the recogniser was certain of the words.
    static const VocabularyRescorer::Config instance{
        .shortTermCbwTaperPivot = ContextBiasingConstants::defaultShortTermCbwTaperPivot(),
        .shortTermCbwTaperExponent = ContextBiasingConstants::defaultShortTermCbwTaperExponent(),
        .spotterRescueMinSimilarity = 0.3f,
        .spotterRescueMultiWordMinSimilarity = 0.5f,
        .spotterRescueEnabled = ContextBiasingConstants::defaultSpotterRescueEnabled(),
        .confidentWordBiasGate = false};
    return instance;
}

VocabularyBoostingSession::VocabularyBoostingSession(CustomVocabularyContext vocabulary,
                                                     const CtcModels& models,
                                                     const VocabularyRescorer::Config& config,
                                                     const Thresholds& thresholds)
    : thresholds_(thresholds),
      rescorer_(VocabularyRescorer::create(spotterOf(models),
                                           withCtcTokens(std::move(vocabulary), folderOf(models)), config,
                                           folderOf(models))),
      defaultThresholds_(ContextBiasingConstants::rescorerConfig(rescorer_.vocabulary().terms.size())) {}

VocabularyBoostingSession::VocabularyBoostingSession(CustomVocabularyContext vocabulary,
                                                     const CtcModels& models)
    : VocabularyBoostingSession(std::move(vocabulary), models, VocabularyRescorer::Config::standard(),
                                Thresholds()) {}

float VocabularyBoostingSession::minSimilarity() const {
    return std::max(vocabulary().minSimilarity,
                    thresholds_.minSimilarity.value_or(defaultThresholds_.minSimilarity));
}

std::optional<RescoreOutput> VocabularyBoostingSession::rescore(const std::string& text,
                                                                std::span<const TokenTiming> tokenTimings,
                                                                std::span<const float> audioSamples) const {
    if (tokenTimings.empty() || audioSamples.empty() || vocabulary().terms.empty()) return std::nullopt;
    CtcKeywordSpotter::SpotKeywordsResult spotted;
    try {
        spotted = rescorer_.spotter().spotKeywordsWithLogProbs(audioSamples, vocabulary());
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const std::exception& error) {
        // The text is usable without the terms.
        logger().warning(fmt::format("Vocabulary rescoring failed: {}", error.what()));
        return std::nullopt;
    }
    if (spotted.logProbs.empty()) {
        logger().debug("Vocabulary rescoring skipped: no log probs from CTC");
        return std::nullopt;
    }
    const float contextBiasingWeight = thresholds_.cbw.value_or(defaultThresholds_.cbw);
    RescoreOutput output = rescorer_.ctcTokenRescore(text, tokenTimings,
                                                     {.logProbs = spotted.logProbs,
                                                      .frameDuration = spotted.frameDuration,
                                                      .cbw = contextBiasingWeight,
                                                      .marginSeconds = thresholds_.marginSeconds,
                                                      .minSimilarity = minSimilarity()});
    output.detectedTerms = detectedTermTexts(std::move(spotted.detections), thresholds_.detectionMinScore);
    if (output.wasModified) {
        logger().info(
            fmt::format("Vocabulary rescoring applied {} replacement(s)", output.replacements.size()));
        for (const RescoringResult& replacement : output.replacements)
            logger().debug(fmt::format("  '{}' → '{}'", replacement.originalWord,
                                       replacement.replacementWord.value_or("")));
        return output;
    }
    if (output.detectedTerms.empty()) return std::nullopt;
    output.text = text;
    return output;
}

bool VocabularyBoostingSession::hasCTCRescoringCandidates(std::span<const TokenTiming> tokenTimings) const {
    return rescorer_.hasCTCRescoringCandidates(tokenTimings, minSimilarity());
}

std::vector<std::string>
VocabularyBoostingSession::detectedTermTexts(std::vector<CtcKeywordSpotter::KeywordDetection> detections,
                                             float minScore) {
    std::ranges::stable_sort(detections, {}, &CtcKeywordSpotter::KeywordDetection::startTime);
    std::vector<std::string> texts;
    std::set<std::string> seen;
    for (const auto& detection : detections)
        if (detection.score >= minScore && seen.insert(detection.term->textLowercased).second)
            texts.push_back(detection.term->text);
    return texts;
}

} // namespace vantor
