#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"
#include "VantorAudio/Vocabulary/CtcDPAlgorithm.h"
#include "VantorAudio/Vocabulary/CtcModels.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Finds the terms of a vocabulary in sound: 16 kHz mono, of any length. Keeps nothing between calls; any
/// thread. Throws ASRError `processingFailed`, platform::MLModelError and platform::CancellationError.
class CtcKeywordSpotter {
public:
    /// The blank is the token behind the last one of the models' vocabulary.
    CtcKeywordSpotter(const CtcModels& models, int blankId);

    int blankId() const { return blankId_; }

    struct KeywordDetection {
        std::shared_ptr<const CustomVocabularyTerm> term; ///< one for all its places
        float score = 0;                                  ///< a token's mean
        int totalFrames = 0;
        int startFrame = 0, endFrame = 0;
        double startTime = 0, endTime = 0; ///< seconds
    };
    struct SpotKeywordsResult {
        std::vector<KeywordDetection> detections; ///< in the order of the vocabulary, then by time
        CtcLogProbs logProbs;
        double frameDuration = 0; ///< seconds

        int totalFrames() const { return int(logProbs.size()); }
    };
    /// With a `minScore`, terms of many tokens may score lower. Without one there is a low one for all.
    SpotKeywordsResult spotKeywordsWithLogProbs(std::span<const float> audio,
                                                const CustomVocabularyContext& vocabulary,
                                                std::optional<float> minScore = {}) const;
    /// The same for a sound of which the rows are known.
    std::vector<KeywordDetection> spotKeywordsFromLogProbs(CtcRows logProbs, double frameDuration,
                                                           const CustomVocabularyContext& vocabulary,
                                                           std::optional<float> minScore = {}) const;
    /// The best place of these tokens between two frames, however bad; minus infinity where they don't fit.
    CtcDPAlgorithm::Match ctcWordSpotConstrained(CtcRows logProbs, std::span<const int> keywordTokens,
                                                 int searchStartFrame, int searchEndFrame) const;

    /// Turns a model's scores into logarithms of probabilities; then the blank's is lowered by `blankBias`.
    static void applyLogSoftmax(CtcLogProbs& logits, int blankId, float temperature, float blankBias);

private:
    struct LogProbs {
        CtcLogProbs rows;
        double frameDuration = 0;
    };
    LogProbs logProbsOf(std::span<const float> audio) const;
    LogProbs logProbsOfWindow(std::span<const float> window) const;

    platform::MLModel melSpectrogram_, encoder_;
    int blankId_;
};

/// The tokens by which a term is looked up; none when it has none.
std::span<const int> ctcTokensOf(const CustomVocabularyTerm& term);

} // namespace vantor
