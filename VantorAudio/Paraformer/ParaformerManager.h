#pragma once

#include "VantorAudio/Paraformer/ParaformerModels.h"
#include "VantorAudio/Paraformer/ParaformerTimestamps.h"

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Transcribes Chinese speech from 16 kHz mono sound, but only the first 30 s or 128 tokens. Fast, as it
/// decodes all tokens at once. Stateless and thread-safe. Throws ASRError `processingFailed` and
/// MLModelError; for files, also throws like AudioConverter.
class ParaformerManager {
public:
    explicit ParaformerManager(ParaformerModels models) : models_(std::move(models)) {}
    /// Downloads the models if necessary. Also throws like ParaformerModels.
    static ParaformerManager load(ParaformerPrecision precision,
                                  const ProgressHandler& progressHandler = {}) {
        return ParaformerManager(ParaformerModels::downloadAndLoad(precision, progressHandler));
    }

    std::string transcribe(std::span<const float> audio) const;
    std::string transcribe(const platform::Path& file) const;

    /// Returns one segment per word or character. The times are estimates, partly based on loudness.
    std::vector<TimestampedSegment> transcribeWithTimestamps(std::span<const float> audio) const;
    std::vector<TimestampedSegment> transcribeWithTimestamps(const platform::Path& file) const;

private:
    struct Decoded {
        std::vector<int> tokens = {};
        std::vector<float> alphas = {}; ///< weights of the frames; see ParaformerCif
    };
    Decoded decode(std::span<const float> audio) const;

    const ParaformerModels models_;
};

} // namespace vantor
