#pragma once

#include "Platform/Models/MLFeatureProvider.h"

#include <optional>
#include <vector>

namespace vantor {

/// Decoder settings for a transducer that also predicts durations.
struct TdtConfig {
    bool includeTokenDuration = true; ///< has no effect: durations are always included
    int maxSymbolsPerStep = 10;       ///< tokens in a row at one frame; also steps of the final flush
    std::vector<int> durationBins{0, 1, 2, 3, 4}; ///< frames to advance, by duration class
    int blankId = 8192;                           ///< one after the last token
    int boundarySearchFrames = 20;                ///< a repetition starts within this many tokens
    int maxTokensPerChunk = 150;
    int consecutiveBlankLimit = 5; ///< blanks in a row that end the final flush
    bool operator==(const TdtConfig&) const = default;
};

/// The decoder's state, carried from one window of sound to the next.
///
/// The prediction network writes into the two arrays, which plain copies share. To be able to go back, keep a
/// `copy()`. Only one decoding at a time may use a state and its plain copies.
struct TdtDecoderState {
    /// The state at the start of a stream. Throws ANEMemoryError.
    explicit TdtDecoderState(int decoderLayers);

    /// Returns an independent state without `predictorOutput`, which is then calculated again.
    TdtDecoderState copy() const;
    /// Takes "h_out" and "c_out" from the prediction network's output, if present.
    void update(const platform::MLFeatureProvider& output);

    platform::MLMultiArray hiddenState, cellState; ///< [layers, 1, 640]
    std::optional<int> lastToken;                  ///< the last one that wasn't blank
    std::optional<platform::MLMultiArray> predictorOutput;
    /// How many frames the decoder went beyond the last window's end; negative if it stopped before. Unset
    /// after a stream's last window.
    std::optional<int> timeJump;
};

/// The tokens decoded from one window. Frames count from the start of the stream.
struct TdtHypothesis {
    float score = 0; ///< sum of the confidences
    std::vector<int> ySequence;
    std::optional<TdtDecoderState> decState; ///< after the last step of the prediction network
    std::vector<int> timestamps;             ///< this and the next two: one entry per token
    std::vector<int> tokenDurations;
    std::vector<float> tokenConfidences;
    std::vector<int> suppressedTokens; ///< from before TdtWindowPlacement::emitTokensAfterGlobalFrame
    std::vector<int> suppressedTimestamps;
    std::optional<int> lastToken; ///< suppressed or not
};

namespace TdtDurationMapping {
/// Returns the frames of a duration class. Throws ASRError if the class is out of range.
int mapDurationBin(int binIndex, const std::vector<int>& durationBins);
} // namespace TdtDurationMapping

} // namespace vantor
