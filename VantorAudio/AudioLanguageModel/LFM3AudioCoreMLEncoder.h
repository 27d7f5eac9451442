#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioArrays.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioEncoderPlanner.h"

#include <map>
#include <vector>

namespace vantor {

/// Turns audio into tokens for the decoder: a row of numbers for every 80 ms. To encode audio of any length,
/// the network is called several times, and each call continues from the state that the previous one left.
/// One thread at a time. Throws LFM3AudioError, MLModelError and CancellationError.
class LFM3AudioCoreMLEncoder {
public:
    static constexpr int liveTokensPerCall = 12; ///< for live audio; calls for recordings produce more tokens

    /// `models` contains variants of the encoder, by the greatest number of tokens that one call produces.
    explicit LFM3AudioCoreMLEncoder(const std::map<int, platform::MLModel>& models);

    /// Forgets the audio so far, so that the next call starts a new recording.
    void resetState() { state_ = zeroState_; }
    /// Runs these calls with the variant for `tokensPerCall`, and appends a row for each token to `rows`. If
    /// a call fails, the rows from earlier calls stay.
    void run(const std::vector<LFM3AudioEncoderCall>& calls, int tokensPerCall,
             std::vector<platform::Float16>& rows);
    /// Encodes a whole recording.
    std::vector<platform::Float16> encode(const LFM3AudioMelBuffer& mel);

private:
    struct Variant {
        platform::MLModel model;
        LFM3AudioArrays::Arrays arrays; ///< shares its memory with `inputs`; each call writes its audio here
        LFM3AudioInputs inputs;
        platform::MLPredictionOptions options;
    };
    std::map<int, Variant> variants_;   ///< by `tokensPerCall`
    LFM3AudioArrays::Arrays zeroState_; ///< the state before the first call, by input name
    LFM3AudioArrays::Arrays state_;     ///< the state after the last call, by input name
};

} // namespace vantor
