#pragma once

#include <cstddef>
#include <cstdint>

/// Constants for finding a user's terms in audio and putting them into a transcript. Scores are natural
/// logarithms of probabilities, per token: 0 is certain, and -15 next to impossible. Similarities range from
/// 0 to 1. "Cbw" stands for context biasing weight, a bonus that is added to a term's score.
namespace vantor::ContextBiasingConstants {

constexpr int wildcardTokenId = -1; ///< matches any token when it is part of a term

constexpr int defaultBlankId = 1024; ///< the blank's id in a model with 1024 other tokens

/// Defaults for callers, which the toolkit itself doesn't use.
constexpr float minSimilarityFloor = 0.5f;   ///< minimum similarity of the words to replace
constexpr float defaultCbw = 3;              ///< added to a term's score
constexpr double defaultMarginSeconds = 0.1; ///< how far a term may be from the replaced words

/// For finding terms in audio.
constexpr float defaultMinSpotterScore = -15; ///< a term with a lower score wasn't found
constexpr float ctcTemperature = 1;           ///< divides the model's output; 1 changes nothing
constexpr float blankBias = 0;                ///< subtracted from the blank's score; 0 changes nothing
/// A term with more tokens than `baselineTokenCountForThreshold` may have a lower score. For each further
/// token, the minimum is lowered by `thresholdRelaxationPerToken`.
constexpr int baselineTokenCountForThreshold = 3;
constexpr float thresholdRelaxationPerToken = 1;

/// The default settings of a vocabulary file. CustomVocabularyContext explains them, and has the same values.
constexpr float defaultAlpha = 0.5f;
constexpr float defaultMinVocabCtcScore = -12;
constexpr float defaultMinSimilarity = 0.52f;
constexpr float defaultMinCombinedConfidence = 0.54f;

/// A word is much shorter than a term if it has at most `shortWordMaxLength` characters, and less than
/// `lengthRatioThreshold` times the term's length. It then needs at least `shortWordSimilarity` to be
/// replaced.
constexpr int shortWordMaxLength = 4;
constexpr float lengthRatioThreshold = 0.75f;
constexpr float shortWordSimilarity = 0.8f;
constexpr float multiWordSimilarity = 0.55f;        ///< minimum similarity of several words
constexpr float stopwordSpanSimilarity = 0.85f;     ///< the same if one of them is very common, like "the"
constexpr float confidentWordMinConfidence = 0.99f; ///< confidence from which a word counts as certain
constexpr float closeSpellingSimilarity = 0.8f;     ///< similarity from which words look much like a term

/// Vocabularies with more terms than this are large or extra large. The more terms there are, the more
/// similar a word must be to one of them to be replaced.
constexpr int largeVocabThreshold = 10, extraLargeVocabThreshold = 100;

constexpr int bkTreeMaxDistance = 3; ///< most edits between word and term in a BKTree; one more for phrases

/// Terms with more tokens get a greater context biasing weight.
constexpr int defaultReferenceTokenCount = 3;
/// Whether this weight depends on the term's number of tokens. Despite the name, no threshold is involved.
constexpr bool defaultUseAdaptiveThresholds = true;
/// Despite its name, this doesn't select a BKTree, but the direction of the search: true to look for terms
/// that resemble each word, false to look for words that resemble each term.
constexpr bool useBkTree = false;

/// Return the values of environment variables, which are read at every call. An invalid value counts as
/// missing. The first two can reduce the context biasing weight (cbw) of short terms. The others are for the
/// "spotter rescue", which proposes terms that are heard, even if no word looks like them.
/// VocabularyRescorer::Config explains the details.
std::int64_t defaultShortTermCbwTaperPivot();       ///< VANTOR_CBW_TAPER_PIVOT, by default 1
float defaultShortTermCbwTaperExponent();           ///< VANTOR_CBW_TAPER_EXP, by default 2
float defaultSpotterRescueMinSimilarity();          ///< VANTOR_SPOTTER_MIN_SIM, by default 0
float defaultSpotterRescueMultiWordMinSimilarity(); ///< VANTOR_SPOTTER_MIN_SIM_MULTI, by default 0
bool defaultSpotterRescueEnabled();                 ///< VANTOR_SPOTTER_RESCUE, by default true

/// Settings that depend on the size of the vocabulary.
struct VocabSizeConfig {
    float minSimilarity = 0; ///< greater for more terms
    float cbw = 0;           ///< context biasing weight, which is added to a term's score
    bool operator==(const VocabSizeConfig&) const = default;
};
/// `vocabSize` is the number of terms.
VocabSizeConfig rescorerConfig(std::size_t vocabSize);

} // namespace vantor::ContextBiasingConstants
