#pragma once

#include "VantorAudio/Vocabulary/CtcModels.h"
#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Puts a user's terms into what a recogniser has decoded.
///
///     const CtcModels models = CtcModels::downloadAndLoad(CtcModelVariant::ctc110m);
///     const VocabularyBoostingSession session(CustomVocabularyContext::loadVocabularyFile(file), models);
///     const ASRResult heard = recognizer.transcribe(samples, state);
///     if (const auto boosted = session.rescore(heard.text, *heard.tokenTimings, samples))
///         show(boosted->text);
///
/// Never changes: any thread.
class VocabularyBoostingSession {
public:
    struct Thresholds {
        static constexpr float defaultDetectionMinScore = -6.5f;

        /// By default what suits the number of terms.
        std::optional<float> cbw = {};                      ///< the bias towards terms
        std::optional<float> minSimilarity = {};            ///< the vocabulary's own holds, too
        double marginSeconds = 0.5;                         ///< how far from its words a term may be found
        float detectionMinScore = defaultDetectionMinScore; ///< of a term that counts as heard
        bool operator==(const Thresholds&) const = default;
    };

    /// What recognisers use for live sound; see VocabularyRescorer::Config::standard().
    static const VocabularyRescorer::Config& itnDefaultConfig();

    /// Terms without CTC tokens get them; those that have none are dropped. Throws AsrModelsError for models
    /// without a vocabulary, and CtcTokenizer::Error.
    VocabularyBoostingSession(CustomVocabularyContext vocabulary, const CtcModels& models,
                              const VocabularyRescorer::Config& config, const Thresholds& thresholds);
    VocabularyBoostingSession(CustomVocabularyContext vocabulary, const CtcModels& models);

    const CustomVocabularyContext& vocabulary() const { return rescorer_.vocabulary(); }
    const Thresholds& thresholds() const { return thresholds_; }

    /// For a stretch of text with its token times and its sound, 16 kHz mono, from the same beginning on.
    /// Nothing when no term has changed it or was heard, and when that couldn't be found out, which the log
    /// tells. Throws only platform::CancellationError.
    std::optional<RescoreOutput> rescore(const std::string& text, std::span<const TokenTiming> tokenTimings,
                                         std::span<const float> audioSamples) const;
    /// Whether `rescore` could find anything. Costs next to nothing.
    bool hasCTCRescoringCandidates(std::span<const TokenTiming> tokenTimings) const;

    /// The terms that were heard, each once, in the order of the first time.
    static std::vector<std::string>
    detectedTermTexts(std::vector<CtcKeywordSpotter::KeywordDetection> detections, float minScore);

private:
    float minSimilarity() const;

    Thresholds thresholds_;
    VocabularyRescorer rescorer_;
    ContextBiasingConstants::VocabSizeConfig vocabSizeConfig_;
};

} // namespace vantor
