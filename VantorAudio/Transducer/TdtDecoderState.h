#pragma once

#include "Platform/Models/MLFeatureProvider.h"

#include <optional>
#include <vector>

namespace vantor {

/// Settings of TdtDecoderV3, which decodes speech with a token-and-duration transducer (TDT): a network that
/// predicts each token together with the number of frames to advance.
///
/// At the end of a stream, the decoder searches the last frames again for tokens that it has missed. This is
/// the final flush.
struct TdtConfig {
    bool includeTokenDuration = true; ///< has no effect: durations are always included
    int maxSymbolsPerStep = 10; ///< maximum tokens at one frame, and maximum searches in the final flush
    std::vector<int> durationBins{0, 1, 2, 3, 4}; ///< frames to advance for each bin that can be predicted
    int blankId = 8192;            ///< token that stands for no text; its id follows the last real one
    int boundarySearchFrames = 20; ///< tokens, despite its name: see TokenOverlap::searchedCurrentTokens
    int maxTokensPerChunk = 150;
    int consecutiveBlankLimit = 5; ///< blanks in a row that end the final flush
    bool operator==(const TdtConfig&) const = default;
};

/// What the decoder remembers from one window of sound to the next.
///
/// Copies made with `=` share `hiddenState` and `cellState`, which the prediction network overwrites. To
/// return to a state later, keep the result of `copy()`. Only one decoding at a time may use states that
/// share arrays.
struct TdtDecoderState {
    /// Creates the state for the start of a stream. Throws ANEMemoryError.
    explicit TdtDecoderState(int decoderLayers);

    /// Returns an independent state. It lacks `predictorOutput`, which the decoder then calculates again.
    TdtDecoderState copy() const;
    /// Takes "h_out" and "c_out" from the prediction network's output, if present.
    void update(const platform::MLFeatureProvider& output);

    platform::MLMultiArray hiddenState, cellState; ///< the prediction network's state, [layers, 1, 640]
    std::optional<int> lastToken;                  ///< the last token that wasn't blank
    /// An output of the prediction network to continue with, so that it needn't run again first.
    std::optional<platform::MLMultiArray> predictorOutput;
    /// How many frames decoding went beyond the end of the previous window; negative if it stopped before.
    /// Unset at the start of a stream and after its last window.
    std::optional<int> timeJump;
};

/// The tokens decoded from one window. Frames count from the start of the stream.
struct TdtHypothesis {
    float score = 0;            ///< sum of the confidences
    std::vector<int> ySequence; ///< the tokens' ids; "y" is the usual symbol for a network's output
    /// A copy of the decoder's state after this window, but still with the old `lastToken` and `timeJump`.
    /// Copy and state share their arrays.
    std::optional<TdtDecoderState> decState;
    std::vector<int> timestamps;     ///< the frame of each token
    std::vector<int> tokenDurations; ///< in frames
    std::vector<float> tokenConfidences;
    std::vector<int> suppressedTokens; ///< tokens from before TdtWindowOptions::emitTokensAfterGlobalFrame
    std::vector<int> suppressedTimestamps;
    std::optional<int> lastToken; ///< the last token of all, suppressed or not

    bool isEmpty() const { return ySequence.empty() && suppressedTokens.empty(); }
};

namespace TdtDurationMapping {
/// Returns how many frames a duration bin stands for. Throws ASRError if there is no such bin.
int mapDurationBin(int binIndex, const std::vector<int>& durationBins);
} // namespace TdtDurationMapping

} // namespace vantor
