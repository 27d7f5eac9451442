#pragma once

#include "Platform/Models/MLModel.h"
#include "VantorAudio/Transducer/ASRConfig.h"
#include "VantorAudio/Transducer/TokenLanguageFilter.h"

#include <optional>
#include <set>

namespace vantor {

/// How to decode a window: where it is in its stream, and which of its tokens are wanted. Frames last 80 ms.
struct TdtWindowOptions {
    int contextFrameAdjustment = 0; ///< frames at the start that only the encoder needs (mel context)
    /// Whether no later window contains the end of this one's sound. Its last frames are then searched again
    /// for tokens that were missed: the final flush.
    bool isLastChunk = false;
    int globalFrameOffset = 0;             ///< position of the window's first frame in the stream
    std::optional<Language> language = {}; ///< if set, tokens that can't be in this language are replaced
    /// If set, tokens before this frame of the stream are decoded, but suppressed.
    std::optional<int> emitTokensAfterGlobalFrame = {};
    std::optional<int> initialTimeIndexOverride = {}; ///< frame to start at; default: calculated
};

/// Turns the encoder's frames into tokens. For each frame, a small network, the joint network, predicts the
/// likeliest token and how many frames to advance. Thread-safe.
class TdtDecoderV3 {
public:
    TdtDecoderV3(const ASRConfig& config, const platform::MLModel& decoder, const platform::MLModel& joint)
        : config_(config), decoder_(decoder), joint_(joint) {}

    struct EncodedWindow {
        platform::MLMultiArray encoderOutput;
        int encoderSequenceLength; ///< valid frames in the encoder's output
        int actualAudioFrames;     ///< despite its name, the frame at which decoding ends
    };
    /// Returns a window's tokens. Continues from `state` and updates it for the next window. Without a
    /// vocabulary, `options.language` has no effect. If the last token is one of the `punctuationTokenIds`,
    /// clears `state.predictorOutput`, because a new sentence begins.
    ///
    /// Throws ASRError, the models' errors and platform::CancellationError. After an error, the state's
    /// arrays may have changed.
    TdtHypothesis decodeWithTimings(const EncodedWindow& window, const TdtWindowOptions& options,
                                    TdtDecoderState& state, const TokenPieces* vocabulary = nullptr,
                                    const std::set<int>& punctuationTokenIds = {
                                        ASRConstants::punctuationTokens.begin(),
                                        ASRConstants::punctuationTokens.end()}) const;

private:
    const ASRConfig config_;
    const platform::MLModel decoder_, joint_;
};

} // namespace vantor
