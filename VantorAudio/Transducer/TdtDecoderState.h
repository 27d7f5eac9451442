#pragma once

#include "Platform/Models/MLFeatureProvider.h"

#include <optional>
#include <vector>

namespace vantor {

/// How a transducer that predicts durations is read.
struct TdtConfig {
    bool includeTokenDuration = true; ///< carried only: durations are always there
    int maxSymbolsPerStep = 10;       ///< tokens in a row at one frame; also reads of the final flush
    std::vector<int> durationBins{0, 1, 2, 3, 4}; ///< frames to go on, by the duration's class
    int blankId = 8192;                           ///< one behind the last token
    int boundarySearchFrames = 20;                ///< tokens of a window in which a repetition may begin
    int maxTokensPerChunk = 150;
    int consecutiveBlankLimit = 5; ///< blanks in a row that end the final flush
    bool operator==(const TdtConfig&) const = default;
};

/// What the decoder carries from one window of sound to the next.
///
/// The prediction network writes into the two arrays, which plain copies share: keep a `copy()` to be able to
/// go back. One decoding at a time may use a state and its plain copies.
struct TdtDecoderState {
    /// The start of a stream, for a prediction network of that many layers. Throws ANEMemoryError.
    explicit TdtDecoderState(int decoderLayers);

    /// An independent state. It lacks `predictorOutput`, which is then worked out again.
    TdtDecoderState copy() const;
    /// Takes "h_out" and "c_out" of the prediction network, where they are.
    void update(const platform::MLFeatureProvider& output);

    platform::MLMultiArray hiddenState, cellState; ///< [layers, 1, 640]
    std::optional<int> lastToken;                  ///< the last one that was no blank
    std::optional<platform::MLMultiArray> predictorOutput;
    /// Frames by which the last window was overrun; negative when it was left early. Nothing after a stream's
    /// last window.
    std::optional<int> timeJump;
};

/// What was decoded of one window. Frames count from the start of the stream.
struct TdtHypothesis {
    float score = 0; ///< sum of the confidences
    std::vector<int> ySequence;
    std::optional<TdtDecoderState> decState; ///< after the last step of the prediction network
    std::vector<int> timestamps;             ///< these three: one entry a token
    std::vector<int> tokenDurations;
    std::vector<float> tokenConfidences;
    std::vector<int> suppressedTokens; ///< heard before the frame from which tokens were wanted
    std::vector<int> suppressedTimestamps;
    std::optional<int> lastToken; ///< wanted or not
};

namespace TdtDurationMapping {
/// Throws ASRError for a class that the bins lack.
int mapDurationBin(int binIndex, const std::vector<int>& durationBins);
} // namespace TdtDurationMapping

} // namespace vantor
