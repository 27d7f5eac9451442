#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioLogMel.h"

#include <cstdint>
#include <vector>

namespace vantor {

/// The inputs of one encoder call that depend on the audio.
struct LFM3AudioEncoderCall {
    std::vector<float> mel; ///< 8 earlier frames, the new ones, and padding; band by band
    std::vector<float> m1;  ///< one value per 2 frames: 1 for audio, 0 for padding
    std::vector<float> m2;  ///< one value per 4 frames: 1 for audio, 0 for padding
    /// The attention mask. For each new row, it says which rows the encoder takes into account: 0 for these,
    /// -30000 for any other.
    std::vector<float> mask;
    std::int64_t outputRows = 0; ///< rows of the output, without those for padding
};

/// Divides audio into encoder calls. A call produces up to `tokensPerCall` rows, one per 8 frames (80 ms).
/// Each row attends to the 31 rows before it: the encoder takes them into account.
class LFM3AudioEncoderPlanner {
public:
    static constexpr std::int64_t framesPerRow = 8; ///< frames of 10 ms that become a row
    static constexpr std::int64_t fifo = 31;        ///< earlier rows that the encoder keeps

    explicit LFM3AudioEncoderPlanner(int tokensPerCall) : tokensPerCall_(tokensPerCall) {}

    /// Adds audio, and returns the calls for which there is enough. The push with `isFinal` returns at least
    /// one call, and any later push none.
    std::vector<LFM3AudioEncoderCall> push(const LFM3AudioMelBuffer& mel, bool isFinal);

private:
    /// Creates a call for these frames. The last call may have fewer frames than the others.
    LFM3AudioEncoderCall makeCall(const LFM3AudioMelBuffer& mel);
    std::vector<float> stageMask(std::int64_t framesPerStep, std::int64_t frames) const;

    std::int64_t tokensPerCall_;
    LFM3AudioMelBuffer pending_;
    LFM3AudioMelBuffer context_; ///< the 8 frames before the next call; empty before the first
    std::int64_t rowCount_ = 0;  ///< rows that the calls so far produce
    bool isFinished_ = false;
};

} // namespace vantor
