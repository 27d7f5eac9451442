#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"
#include "VantorAudio/Vocabulary/CtcDPAlgorithm.h"
#include "VantorAudio/Vocabulary/CtcModels.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Finds the terms of a vocabulary in 16 kHz mono audio of any length. Uses a CTC model, which computes the
/// probability of each token (a piece of a word) in each frame. Stateless, so thread-safe. Throws ASRError
/// `processingFailed`, platform::MLModelError and platform::CancellationError.
class CtcKeywordSpotter {
public:
    /// `blankId` is the id of the blank, the token that stands for no output. It follows the last id in the
    /// models' vocabulary.
    CtcKeywordSpotter(const CtcModels& models, int blankId);

    int blankId() const { return blankId_; }

    struct KeywordDetection {
        std::shared_ptr<const CustomVocabularyTerm> term; ///< shared by all its detections
        float score = 0;                                  ///< mean log probability per token
        int totalFrames = 0;                              ///< of the whole audio
        int startFrame = 0, endFrame = 0;
        double startTime = 0, endTime = 0; ///< seconds
    };
    struct SpotKeywordsResult {
        std::vector<KeywordDetection> detections; ///< in the order of the vocabulary, then by time
        CtcLogProbs logProbs;
        double frameDuration = 0; ///< seconds

        int totalFrames() const { return int(logProbs.size()); }
    };
    /// Searches the audio for all terms. A term must score at least `minScore`, or somewhat less if it has
    /// many tokens. Without `minScore`, every term must score at least `defaultMinSpotterScore`, a low limit.
    SpotKeywordsResult spotKeywordsWithLogProbs(std::span<const float> audio,
                                                const CustomVocabularyContext& vocabulary,
                                                std::optional<float> minScore = {}) const;
    /// The same for audio whose log probabilities are known.
    std::vector<KeywordDetection> spotKeywordsFromLogProbs(CtcRows logProbs, double frameDuration,
                                                           const CustomVocabularyContext& vocabulary,
                                                           std::optional<float> minScore = {}) const;
    /// Returns the best match between two frames, even if it is a bad one. Its score is minus infinity if
    /// there are too few frames for the tokens.
    CtcDPAlgorithm::Match ctcWordSpotConstrained(CtcRows logProbs, std::span<const int> keywordTokens,
                                                 int searchStartFrame, int searchEndFrame) const;

    /// Turns logits into log probabilities, then subtracts `blankBias` from the blank's.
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

/// Returns the tokens to search for; empty if the term has none.
std::span<const int> ctcTokensOf(const CustomVocabularyTerm& term);

} // namespace vantor
