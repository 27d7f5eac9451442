#pragma once

#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Transducer/TdtDecoderState.h"

#include <algorithm>
#include <optional>

namespace vantor {

/// Settings of AsrManager, including how it handles long recordings.
struct ASRConfig {
    int sampleRate = ASRConstants::sampleRate;
    TdtConfig tdtConfig = {};
    int encoderHiddenSize = ASRConstants::encoderHiddenSize;
    int parallelChunkConcurrency = 4; ///< how many windows of a long recording are decoded at once
    /// Whether files of more than `streamingThreshold` samples are read in pieces, not loaded as a whole.
    bool streamingEnabled = true;
    int streamingThreshold = 480'000; ///< 30 s
    /// A long recording is cut into windows. Whether the model also gets the last moment of sound before each
    /// window, as context. By default, this depends on the model.
    std::optional<bool> melChunkContextOverride = {};
    /// Whether to decode the first windows of a long recording in three ways, and to continue in the best
    /// one; see DualDecodeProbe. Has an effect only if the European model is used without context.
    /// `seamGapRepair` and `parallelChunkConcurrency` then have none.
    bool dualDecodeArbitration = false;
    /// Whether to decode a stretch of a long recording again if it sounds like speech, but yielded no text.
    bool seamGapRepair = true;
    double seamGapRepairMinGapSeconds = 0.5; ///< shortest stretch to decode again; at least 0.5
    /// Neighbouring windows overlap, so both may contain the same token. Whether it can take its time from
    /// the later window.
    bool seamTimingRealignment = true;

    bool melChunkContext() const { return melChunkContextOverride.value_or(true); }
    /// Returns the settings with out-of-range values corrected. AsrManager does this by itself.
    ASRConfig corrected() const {
        ASRConfig config = *this;
        config.parallelChunkConcurrency = std::max(1, parallelChunkConcurrency);
        if (!(seamGapRepairMinGapSeconds >= 0.5)) config.seamGapRepairMinGapSeconds = 0.5;
        return config;
    }
    bool operator==(const ASRConfig&) const = default;
};

} // namespace vantor
