#pragma once

#include <cstddef>
#include <cstdint>

/// The numbers with which a user's terms are found in sound and put into a transcript. Scores are natural
/// logarithms of probabilities, for each token; similarities go from 0 to 1.
namespace vantor::ContextBiasingConstants {

constexpr int wildcardTokenId = -1; ///< in a term's tokens: any token

/// Offered to callers.
constexpr int defaultBlankId = 1024;
constexpr float minSimilarityFloor = 0.5f;
constexpr float defaultCbw = 3;
constexpr double defaultMarginSeconds = 0.1;

/// Finding terms in sound.
constexpr float defaultMinSpotterScore = -15;
constexpr float ctcTemperature = 1;
constexpr float blankBias = 0;
/// For each token beyond so many, a term may score so much lower.
constexpr int baselineTokenCountForThreshold = 3;
constexpr float thresholdRelaxationPerToken = 1;

/// Vocabulary files that say nothing else.
constexpr float defaultAlpha = 0.5f;
constexpr float defaultMinVocabCtcScore = -12;
constexpr float defaultMinSimilarity = 0.52f;
constexpr float defaultMinCombinedConfidence = 0.54f;

/// A word of at most so many characters that is much shorter than the term must be more similar to it.
constexpr int shortWordMaxLength = 4;
constexpr float lengthRatioThreshold = 0.75f;
constexpr float shortWordSimilarity = 0.8f;
constexpr float multiWordSimilarity = 0.55f;        ///< for several words at least
constexpr float stopwordSpanSimilarity = 0.85f;     ///< for several words with a very common one
constexpr float confidentWordMinConfidence = 0.99f; ///< the recogniser was certain
constexpr float closeSpellingSimilarity = 0.8f;

constexpr int largeVocabThreshold = 10, extraLargeVocabThreshold = 100; ///< larger ones are

constexpr int defaultReferenceTokenCount = 3;
constexpr bool defaultUseAdaptiveThresholds = true;
constexpr bool useBkTree = false;
constexpr int bkTreeMaxDistance = 3;

/// These read the process environment at every call: VANTOR_CBW_TAPER_PIVOT, VANTOR_CBW_TAPER_EXP,
/// VANTOR_SPOTTER_MIN_SIM, VANTOR_SPOTTER_MIN_SIM_MULTI, VANTOR_SPOTTER_RESCUE. What can't be read counts as
/// unset.
std::int64_t defaultShortTermCbwTaperPivot();
float defaultShortTermCbwTaperExponent();
float defaultSpotterRescueMinSimilarity();
float defaultSpotterRescueMultiWordMinSimilarity();
bool defaultSpotterRescueEnabled();

struct VocabSizeConfig {
    float minSimilarity = 0;
    float cbw = 0; ///< what a term's score gets on top
    bool operator==(const VocabSizeConfig&) const = default;
};
/// The more terms, the more similar a word must be to one of them.
VocabSizeConfig rescorerConfig(std::size_t vocabSize);

} // namespace vantor::ContextBiasingConstants
