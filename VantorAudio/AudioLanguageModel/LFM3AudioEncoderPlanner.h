#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioLogMel.h"

#include <cstdint>
#include <vector>

namespace vantor {

/// The inputs of one call of the audio encoder that depend on the sound.
struct LFM3AudioEncoderCall {
    std::vector<float> mel;      ///< the 8 frames before, the new ones, zeros; one band after another
    std::vector<float> m1;       ///< 1 where there is sound, for each 2 frames
    std::vector<float> m2;       ///< the same for each 4
    std::vector<float> mask;     ///< 0 where a new row, one after another, looks at an earlier or a new one
    std::int64_t outputRows = 0; ///< that count
};

/// Cuts sound into calls of the encoder. A call makes up to `tokensPerCall` rows, one for 8 frames, and each
/// row looks back at the 31 before it.
class LFM3AudioEncoderPlanner {
public:
    static constexpr std::int64_t framesPerRow = 8;
    static constexpr std::int64_t fifo = 31; ///< earlier rows that the encoder keeps

    explicit LFM3AudioEncoderPlanner(int tokensPerCall) : tokensPerCall_(tokensPerCall) {}

    /// The calls that are ready. The final push has at least one, and none comes after it.
    std::vector<LFM3AudioEncoderCall> push(const LFM3AudioMelBuffer& mel, bool isFinal);

private:
    LFM3AudioEncoderCall makeCall(const LFM3AudioMelBuffer& mel);
    std::vector<float> stageMask(std::int64_t framesPerStep, std::int64_t frames) const;

    std::int64_t tokensPerCall_;
    LFM3AudioMelBuffer pending_;
    LFM3AudioMelBuffer context_; ///< the 8 frames before the next call; none before the first
    std::int64_t tokens_ = 0;    ///< rows so far
    bool isFinished_ = false;
};

} // namespace vantor
