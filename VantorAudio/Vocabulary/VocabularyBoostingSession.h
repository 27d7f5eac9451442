#pragma once

#include "VantorAudio/Vocabulary/CtcModels.h"
#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Replaces misheard words in a recogniser's transcript with a user's terms, such as names.
///
///     const CtcModels models = CtcModels::downloadAndLoad(CtcModelVariant::ctc110m);
///     const VocabularyBoostingSession session(CustomVocabularyContext::loadVocabularyFile(file), models);
///     const ASRResult result = recognizer.transcribe(samples, state);
///     if (const auto boosted = session.rescore(result.text, *result.tokenTimings, samples))
///         show(boosted->text);
///
/// Immutable, so thread-safe.
class VocabularyBoostingSession {
public:
    struct Thresholds {
        static constexpr float defaultDetectionMinScore = -6.5f;

        /// By default, `cbw` is 4.5, and `minSimilarity` depends on the number of terms.
        std::optional<float> cbw = {};           ///< context biasing weight, added to terms' scores
        std::optional<float> minSimilarity = {}; ///< the vocabulary's own applies if it is greater
        double marginSeconds = 0.5;              ///< how far a term may be from the replaced words
        float detectionMinScore = defaultDetectionMinScore; ///< lowest score of a term that counts as heard
        bool operator==(const Thresholds&) const = default;
    };

    /// Returns the settings that UnifiedRecognizer uses by default. Despite the name, they don't concern
    /// inverse text normalisation (ITN). Other recognisers use VocabularyRescorer::Config::standard().
    static const VocabularyRescorer::Config& itnDefaultConfig();

    /// Adds CTC tokens to terms without them, and drops terms that get none. Throws AsrModelsError for models
    /// without a vocabulary, and CtcTokenizer::Error.
    VocabularyBoostingSession(CustomVocabularyContext vocabulary, const CtcModels& models,
                              const VocabularyRescorer::Config& config, const Thresholds& thresholds);
    VocabularyBoostingSession(CustomVocabularyContext vocabulary, const CtcModels& models);

    const CustomVocabularyContext& vocabulary() const { return rescorer_.vocabulary(); }
    const Thresholds& thresholds() const { return thresholds_; }

    /// Takes a text, its token times and its 16 kHz mono audio, all with the same start. Returns nothing if
    /// no word was replaced and no term heard, or if rescoring failed, which is logged. Throws only
    /// platform::CancellationError.
    std::optional<RescoreOutput> rescore(const std::string& text, std::span<const TokenTiming> tokenTimings,
                                         std::span<const float> audioSamples) const;
    /// Returns whether `rescore` could replace anything. Needs no audio, and takes next to no time.
    bool hasCTCRescoringCandidates(std::span<const TokenTiming> tokenTimings) const;

    /// Returns the terms that were heard, each once, in order of first appearance.
    static std::vector<std::string>
    detectedTermTexts(std::vector<CtcKeywordSpotter::KeywordDetection> detections, float minScore);

private:
    float minSimilarity() const;

    Thresholds thresholds_;
    VocabularyRescorer rescorer_;
    ContextBiasingConstants::VocabSizeConfig defaultThresholds_; ///< for what `thresholds_` leaves unset
};

} // namespace vantor
