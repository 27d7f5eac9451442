#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioLogMel.h"

#include <cstdint>
#include <vector>

namespace vantor {

/// What the encoder network gets in one call, as far as it depends on the audio.
struct LFM3AudioEncoderCall {
    std::vector<float> mel; ///< the last 8 frames before the call, the new ones, and padding; band by band
    /// Which frames of `mel` are audio (1) and which are padding (0). The encoder halves the number of frames
    /// several times. It needs `m1` after the first halving, with a value per 2 frames, and `m2` after the
    /// second, with a value per 4 frames.
    std::vector<float> m1, m2;
    /// The attention mask. For each new token, it says which tokens the encoder takes into account: 0 for
    /// these, -30000 for any other.
    std::vector<float> mask;
    std::int64_t outputRows = 0; ///< rows of the output: one per token, without those for padding
};

/// Divides audio into calls of the encoder network. A call produces up to `tokensPerCall` audio tokens, one
/// per 8 frames (80 ms). For each token, the encoder also takes the 31 tokens before it into account.
class LFM3AudioEncoderPlanner {
public:
    static constexpr std::int64_t framesPerToken = 8;
    static constexpr std::int64_t fifo = 31; ///< length of the queue of earlier tokens that the encoder keeps

    explicit LFM3AudioEncoderPlanner(int tokensPerCall) : tokensPerCall_(tokensPerCall) {}

    /// Adds audio, and returns the calls of the encoder that now have all their frames. With `isFinal`,
    /// returns at least one call, for the rest of the audio. Returns none after that.
    std::vector<LFM3AudioEncoderCall> push(const LFM3AudioMelBuffer& mel, bool isFinal);

private:
    /// Each call begins with this many frames of the previous one. In the first call, they are padding.
    static constexpr std::int64_t contextFrames = framesPerToken;

    /// Creates a call for these frames. The last call may have fewer frames than the others.
    LFM3AudioEncoderCall makeCall(const LFM3AudioMelBuffer& mel);
    /// Returns `m1` or `m2` of a call. They tell audio from padding, with a value per 2 or 4 frames.
    std::vector<float> audioMask(std::int64_t framesPerMaskValue, std::int64_t newFrames) const;

    std::int64_t tokensPerCall_;
    LFM3AudioMelBuffer pending_;  ///< frames that don't fill a call yet
    LFM3AudioMelBuffer context_;  ///< the 8 frames before the next call; empty before the first
    std::int64_t tokenCount_ = 0; ///< tokens that the calls so far produce
    bool isFinished_ = false;
};

} // namespace vantor
