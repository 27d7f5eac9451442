#pragma once

#include <cstddef>
#include <cstdint>

/// Constants for finding a user's terms in audio and putting them into a transcript. Scores are natural
/// logarithms of probabilities, per token; similarities range from 0 to 1.
namespace vantor::ContextBiasingConstants {

constexpr int wildcardTokenId = -1; ///< in a term's tokens, matches any token

/// Defaults for callers.
constexpr int defaultBlankId = 1024;
constexpr float minSimilarityFloor = 0.5f;
constexpr float defaultCbw = 3;
constexpr double defaultMarginSeconds = 0.1;

/// For finding terms in audio.
constexpr float defaultMinSpotterScore = -15;
constexpr float ctcTemperature = 1;
constexpr float blankBias = 0;
/// For each token beyond this number, a term may score lower by `thresholdRelaxationPerToken`.
constexpr int baselineTokenCountForThreshold = 3;
constexpr float thresholdRelaxationPerToken = 1;

/// Defaults for vocabulary files.
constexpr float defaultAlpha = 0.5f;
constexpr float defaultMinVocabCtcScore = -12;
constexpr float defaultMinSimilarity = 0.52f;
constexpr float defaultMinCombinedConfidence = 0.54f;

/// Words of up to this many characters need a higher similarity to a much longer term.
constexpr int shortWordMaxLength = 4;
constexpr float lengthRatioThreshold = 0.75f;
constexpr float shortWordSimilarity = 0.8f;
constexpr float multiWordSimilarity = 0.55f;        ///< minimum for several words
constexpr float stopwordSpanSimilarity = 0.85f;     ///< minimum for several words with a very common one
constexpr float confidentWordMinConfidence = 0.99f; ///< from here on, the recogniser was certain
constexpr float closeSpellingSimilarity = 0.8f;

constexpr int largeVocabThreshold = 10, extraLargeVocabThreshold = 100; ///< for more terms than this

constexpr int defaultReferenceTokenCount = 3;
constexpr bool defaultUseAdaptiveThresholds = true;
constexpr bool useBkTree = false;
constexpr int bkTreeMaxDistance = 3;

/// Read environment variables at every call: VANTOR_CBW_TAPER_PIVOT, VANTOR_CBW_TAPER_EXP,
/// VANTOR_SPOTTER_MIN_SIM, VANTOR_SPOTTER_MIN_SIM_MULTI, VANTOR_SPOTTER_RESCUE. Invalid values are ignored.
std::int64_t defaultShortTermCbwTaperPivot();
float defaultShortTermCbwTaperExponent();
float defaultSpotterRescueMinSimilarity();
float defaultSpotterRescueMultiWordMinSimilarity();
bool defaultSpotterRescueEnabled();

struct VocabSizeConfig {
    float minSimilarity = 0;
    float cbw = 0; ///< bias, added to a term's score
    bool operator==(const VocabSizeConfig&) const = default;
};
/// The more terms, the more similar a word must be to one of them.
VocabSizeConfig rescorerConfig(std::size_t vocabSize);

} // namespace vantor::ContextBiasingConstants
