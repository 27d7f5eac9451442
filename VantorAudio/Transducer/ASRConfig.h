#pragma once

#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Transducer/TdtDecoderState.h"

#include <algorithm>
#include <optional>

namespace vantor {

/// Settings of AsrManager. Most are about recordings of more than 15 s, which are cut into windows.
struct ASRConfig {
    int sampleRate = ASRConstants::sampleRate;
    TdtConfig tdtConfig = {};
    int encoderHiddenSize = ASRConstants::encoderHiddenSize;
    int parallelChunkConcurrency = 4; ///< how many windows are decoded at once
    /// Whether files of more than `streamingThreshold` samples are read piece by piece.
    bool streamingEnabled = true;
    int streamingThreshold = 480'000; ///< 30 s
    /// Whether the model also gets the last 80 ms of sound before each window: the mel context. By default,
    /// only the English models get it.
    std::optional<bool> melChunkContextOverride = {};
    /// Whether to cut a recording into windows in three ways (despite "dual" in the name), decode the first
    /// windows of each, and continue with the best; see PlanComparison. Works only for `v3` models without
    /// mel context. Then `seamGapRepair` and `parallelChunkConcurrency` have no effect.
    bool dualDecodeArbitration = false;
    /// Whether to decode a stretch of sound again if it seems to be speech, but yielded no text.
    bool seamGapRepair = true;
    double seamGapRepairMinGapSeconds = 0.5; ///< shortest stretch to decode again; at least 0.5
    /// Whether a token that two overlapping windows contain may get its time from the later one.
    bool seamTimingRealignment = true;

    /// Whether windows get the 80 ms of sound before them as mel context, according to these settings alone.
    /// AsrManager::melChunkContext also considers which models are loaded.
    bool melChunkContext() const { return melChunkContextOverride.value_or(true); }
    /// Returns the settings with out-of-range values corrected. AsrManager calls this itself.
    ASRConfig corrected() const {
        ASRConfig config = *this;
        config.parallelChunkConcurrency = std::max(1, parallelChunkConcurrency);
        config.seamGapRepairMinGapSeconds = std::max(0.5, seamGapRepairMinGapSeconds); // 0.5 for NaN
        return config;
    }
    bool operator==(const ASRConfig&) const = default;
};

} // namespace vantor
