#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioArrays.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioEncoderPlanner.h"

#include <map>
#include <vector>

namespace vantor {

/// Turns audio into rows for the decoder, call by call. Each call continues from the state that the last one
/// left. One thread at a time. Throws LFM3AudioError and MLModelError.
class LFM3AudioCoreMLEncoder {
public:
    /// Rows per call for live audio. Recordings use larger functions.
    static constexpr int liveTokensPerCall = 12;

    /// `models` holds the functions by their rows per call.
    explicit LFM3AudioCoreMLEncoder(const std::map<int, platform::MLModel>& models);

    /// Forgets the audio so far, so that the next call starts a new recording.
    void resetState() { state_ = zeroState_; }
    /// Appends to `rows`. If a call fails, the rows of the earlier ones stay.
    void run(const std::vector<LFM3AudioEncoderCall>& calls, int tokensPerCall,
             std::vector<platform::Float16>& rows);
    /// Encodes a whole recording.
    std::vector<platform::Float16> encode(const LFM3AudioMelBuffer& mel);

private:
    struct Function {
        platform::MLModel model;
        LFM3AudioArrays::Arrays arrays; ///< initial content of `inputs`
        LFM3AudioInputs inputs;
        platform::MLPredictionOptions options;
    };
    std::map<int, Function> functions_;
    LFM3AudioArrays::Arrays zeroState_, state_; ///< by input name
};

} // namespace vantor
