#pragma once

#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Transducer/TdtDecoderState.h"

#include <algorithm>
#include <optional>

namespace vantor {

/// Settings of the TDT recogniser, including how it handles long recordings.
struct ASRConfig {
    int sampleRate = ASRConstants::sampleRate;
    TdtConfig tdtConfig = {};
    int encoderHiddenSize = ASRConstants::encoderHiddenSize;
    int parallelChunkConcurrency = 4; ///< windows of a long recording that are decoded in parallel
    /// Files of more than `streamingThreshold` samples are read in pieces, not loaded as a whole.
    bool streamingEnabled = true;
    int streamingThreshold = 480'000;
    std::optional<bool> melChunkContextOverride = {}; ///< default: depends on the model's version
    bool dualDecodeArbitration = false;
    /// Whether to decode stretches of speech again that yielded no text, and the shortest one to repair.
    bool seamGapRepair = true;
    double seamGapRepairMinGapSeconds = 0.5;
    bool seamTimingRealignment = true;

    bool melChunkContext() const { return melChunkContextOverride.value_or(true); }
    /// Returns the settings with out-of-range values corrected. Every class that takes settings calls it.
    ASRConfig corrected() const {
        ASRConfig config = *this;
        config.parallelChunkConcurrency = std::max(1, parallelChunkConcurrency);
        if (!(seamGapRepairMinGapSeconds >= 0.5)) config.seamGapRepairMinGapSeconds = 0.5;
        return config;
    }
    bool operator==(const ASRConfig&) const = default;
};

} // namespace vantor
