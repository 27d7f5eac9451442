#pragma once

#include "Platform/Models/MLModel.h"
#include "VantorAudio/Transducer/ASRConfig.h"
#include "VantorAudio/Transducer/TokenLanguageFilter.h"

#include <optional>
#include <set>

namespace vantor {

/// A window's position in its stream, and which of its tokens are wanted. Frames last 80 ms.
struct TdtWindowPlacement {
    int contextFrameAdjustment = 0; ///< frames to skip, in addition to those that the last window has covered
    bool isLastChunk = false;       ///< whether to search the last frames again for tokens: the final flush
    int globalFrameOffset = 0;      ///< position of the window's first frame in the stream
    std::optional<Language> language = {};
    std::optional<int> emitTokensAfterGlobalFrame = {}; ///< earlier tokens are decoded, but suppressed
    std::optional<int> initialTimeIndexOverride = {};   ///< frame to start at; default: calculated
};

/// Turns the encoder's frames into tokens. For each frame, a small network, the joint network, predicts the
/// likeliest token and how many frames to advance. Thread-safe.
class TdtDecoderV3 {
public:
    TdtDecoderV3(const ASRConfig& config, const platform::MLModel& decoder, const platform::MLModel& joint)
        : config_(config), decoder_(decoder), joint_(joint) {}

    struct EncodedWindow {
        platform::MLMultiArray encoderOutput;
        int encoderSequenceLength; ///< valid frames
        int actualAudioFrames;     ///< frames that contain sound
    };
    /// Returns a window's tokens. Continues from `state` and updates it for the next window. The language has
    /// an effect only if there is a vocabulary.
    ///
    /// Throws ASRError, the models' errors and platform::CancellationError. After an error, the state's
    /// arrays may have changed.
    TdtHypothesis decodeWithTimings(const EncodedWindow& window, const TdtWindowPlacement& placement,
                                    TdtDecoderState& state, const TokenPieces* vocabulary = nullptr,
                                    const std::set<int>& punctuationTokenIds = {
                                        ASRConstants::punctuationTokens.begin(),
                                        ASRConstants::punctuationTokens.end()}) const;

private:
    const ASRConfig config_;
    const platform::MLModel decoder_, joint_;
};

} // namespace vantor
