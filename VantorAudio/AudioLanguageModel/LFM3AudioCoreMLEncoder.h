#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioArrays.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioEncoderPlanner.h"

#include <map>
#include <vector>

namespace vantor {

/// Turns audio into rows for the decoder. Audio of any length is divided into calls of the network. Each call
/// continues from the state that the previous one left. One thread at a time. Throws LFM3AudioError,
/// MLModelError and CancellationError.
class LFM3AudioCoreMLEncoder {
public:
    /// Rows per call for live audio. Recordings use larger functions.
    static constexpr int liveTokensPerCall = 12;

    /// `models` contains the encoder's functions, by the number of rows that a call produces.
    explicit LFM3AudioCoreMLEncoder(const std::map<int, platform::MLModel>& models);

    /// Forgets the audio so far, so that the next call starts a new recording.
    void resetState() { state_ = zeroState_; }
    /// Runs these calls with the function for `tokensPerCall` rows, and appends their output to `rows`. If a
    /// call fails, the rows of the earlier ones stay.
    void run(const std::vector<LFM3AudioEncoderCall>& calls, int tokensPerCall,
             std::vector<platform::Float16>& rows);
    /// Encodes a whole recording.
    std::vector<platform::Float16> encode(const LFM3AudioMelBuffer& mel);

private:
    /// The encoder's network for one number of rows per call.
    struct Function {
        platform::MLModel model;
        LFM3AudioArrays::Arrays arrays; ///< arrays of `inputs`, into which each call's audio is written
        LFM3AudioInputs inputs;
        platform::MLPredictionOptions options;
    };
    std::map<int, Function> functions_;
    LFM3AudioArrays::Arrays zeroState_, state_; ///< by input name; `state_` is that after the last call
};

} // namespace vantor
