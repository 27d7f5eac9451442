#pragma once

#include "VantorAudio/Paraformer/ParaformerModels.h"
#include "VantorAudio/Paraformer/ParaformerTimestamps.h"

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Writes down Chinese speech of up to 30 s, 16 kHz mono; of longer sound the beginning. All tokens come at
/// once, so it is quick. It keeps nothing between calls; any thread. Throws ASRError `processingFailed` and
/// MLModelError, and for files as AudioConverter does.
class ParaformerManager {
public:
    explicit ParaformerManager(ParaformerModels models) : models_(std::move(models)) {}
    /// Fetches the models if need be. Throws as ParaformerModels does, too.
    static ParaformerManager load(ParaformerPrecision precision,
                                  const ProgressHandler& progressHandler = {}) {
        return ParaformerManager(ParaformerModels::downloadAndLoad(precision, progressHandler));
    }

    std::string transcribe(std::span<const float> audio) const;
    std::string transcribe(const platform::Path& file) const;

    /// One segment a word or character. The times are estimates, from the sound's loudness among others.
    std::vector<TimestampedSegment> transcribeWithTimestamps(std::span<const float> audio) const;
    std::vector<TimestampedSegment> transcribeWithTimestamps(const platform::Path& file) const;

private:
    struct Heard {
        std::vector<int> tokens = {};
        std::vector<float> alphas = {}; ///< one a frame
    };
    Heard hear(std::span<const float> audio) const;

    const ParaformerModels models_;
};

} // namespace vantor
