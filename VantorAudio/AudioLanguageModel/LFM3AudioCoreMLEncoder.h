#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioArrays.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioEncoderPlanner.h"

#include <map>
#include <vector>

namespace vantor {

/// Turns sound into rows for the decoder, call by call; each call goes on from the state that the last one
/// left. One thread at a time. Throws LFM3AudioError and MLModelError.
class LFM3AudioCoreMLEncoder {
public:
    /// The rows a call for live sound, which recordings leave to it.
    static constexpr int liveTokensPerCall = 12;

    /// The functions by the rows that a call makes.
    explicit LFM3AudioCoreMLEncoder(const std::map<int, platform::MLModel>& models);

    /// The next call begins a new sound.
    void resetState() { state_ = zeroState_; }
    /// Appends to `rows`, also when a later call fails.
    void run(const std::vector<LFM3AudioEncoderCall>& calls, int tokensPerCall,
             std::vector<platform::Float16>& rows);
    /// A whole sound.
    std::vector<platform::Float16> encode(const LFM3AudioMelBuffer& mel);

private:
    struct Function {
        platform::MLModel model;
        LFM3AudioArrays::Arrays arrays; ///< what `inputs` begins with
        LFM3AudioInputs inputs;
        platform::MLPredictionOptions options;
    };
    std::map<int, Function> functions_;
    LFM3AudioArrays::Arrays zeroState_, state_; ///< by the names of the inputs
};

} // namespace vantor
