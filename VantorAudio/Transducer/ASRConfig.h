#pragma once

#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Transducer/TdtDecoderState.h"

#include <algorithm>
#include <optional>

namespace vantor {

/// Settings of the TDT recogniser and of its way with long recordings.
struct ASRConfig {
    int sampleRate = ASRConstants::sampleRate;
    TdtConfig tdtConfig = {};
    int encoderHiddenSize = ASRConstants::encoderHiddenSize;
    int parallelChunkConcurrency = 4; ///< windows of a long recording that are decoded at once
    /// Files of more than `streamingThreshold` samples are read piece by piece.
    bool streamingEnabled = true;
    int streamingThreshold = 480'000;
    std::optional<bool> melChunkContextOverride = {}; ///< otherwise the model's version decides
    bool dualDecodeArbitration = false;
    /// Speech lost at the seams of windows is decoded again, if it lasts that long.
    bool seamGapRepair = true;
    double seamGapRepairMinGapSeconds = 0.5;
    bool seamTimingRealignment = true;

    bool melChunkContext() const { return melChunkContextOverride.value_or(true); }
    /// The same settings with what is out of range brought into it; whoever takes settings calls it.
    ASRConfig corrected() const {
        ASRConfig config = *this;
        config.parallelChunkConcurrency = std::max(1, parallelChunkConcurrency);
        if (!(seamGapRepairMinGapSeconds >= 0.5)) config.seamGapRepairMinGapSeconds = 0.5;
        return config;
    }
    bool operator==(const ASRConfig&) const = default;
};

} // namespace vantor
