#pragma once

#include "Platform/Models/MLModel.h"
#include "VantorAudio/Transducer/ASRConfig.h"
#include "VantorAudio/Transducer/TokenLanguageFilter.h"

#include <optional>
#include <set>

namespace vantor {

/// Where a window stands in its stream, and which of its tokens are wanted. Frames are the encoder's.
struct TdtWindowPlacement {
    int contextFrameAdjustment = 0; ///< frames to begin later than the last window's end tells
    bool isLastChunk = false;       ///< listens once more to the last frames
    int globalFrameOffset = 0;      ///< of the window's first frame in the stream
    std::optional<Language> language = {};
    std::optional<int> emitTokensAfterGlobalFrame = {}; ///< tokens before it are heard, but suppressed
    std::optional<int> initialTimeIndexOverride = {};   ///< begins at this frame of the window
};

/// Turns the encoder's frames into tokens: at each frame the joint network names the likeliest token and how
/// many frames to go on. Any thread.
class TdtDecoderV3 {
public:
    TdtDecoderV3(const ASRConfig& config, const platform::MLModel& decoder, const platform::MLModel& joint)
        : config_(config), decoder_(decoder), joint_(joint) {}

    struct EncodedWindow {
        platform::MLMultiArray encoderOutput;
        int encoderSequenceLength; ///< valid frames
        int actualAudioFrames;     ///< those that hold sound
    };
    /// Continues from `state` and leaves it for the next window. Without a vocabulary the language doesn't
    /// matter. Throws ASRError, the models' errors and platform::CancellationError; then the state's arrays
    /// may have moved on.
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
