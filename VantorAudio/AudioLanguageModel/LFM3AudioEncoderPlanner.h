#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioLogMel.h"

#include <cstdint>
#include <vector>

namespace vantor {

/// The inputs of one encoder call that depend on the audio.
struct LFM3AudioEncoderCall {
    std::vector<float> mel;      ///< the 8 frames before, the new ones, and padding; band by band
    std::vector<float> m1;       ///< one value per 2 frames: 1 if there is audio
    std::vector<float> m2;       ///< the same per 4 frames
    std::vector<float> mask;     ///< for each new row: 0 for the earlier and new rows that it attends to
    std::int64_t outputRows = 0; ///< valid rows of the output
};

/// Cuts audio into encoder calls. A call produces up to `tokensPerCall` rows, one per 8 frames, and each row
/// attends to the 31 before it.
class LFM3AudioEncoderPlanner {
public:
    static constexpr std::int64_t framesPerRow = 8;
    static constexpr std::int64_t fifo = 31; ///< earlier rows that the encoder keeps

    explicit LFM3AudioEncoderPlanner(int tokensPerCall) : tokensPerCall_(tokensPerCall) {}

    /// Returns the calls that are ready: at least one for the final push, and none after it.
    std::vector<LFM3AudioEncoderCall> push(const LFM3AudioMelBuffer& mel, bool isFinal);

private:
    LFM3AudioEncoderCall makeCall(const LFM3AudioMelBuffer& mel);
    std::vector<float> stageMask(std::int64_t framesPerStep, std::int64_t frames) const;

    std::int64_t tokensPerCall_;
    LFM3AudioMelBuffer pending_;
    LFM3AudioMelBuffer context_; ///< the 8 frames before the next call; empty before the first
    std::int64_t tokens_ = 0;    ///< rows so far
    bool isFinished_ = false;
};

} // namespace vantor
