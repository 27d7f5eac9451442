#pragma once

#include "Auralex/Models/ModelFeatures.h"

#include <cstdint>
#include <optional>

namespace auralex {

/// The stage that turns a window of samples into a mel spectrogram.
class FeatureExtracting {
public:
    virtual ~FeatureExtracting() = default;
    virtual std::optional<std::int64_t> melCount() const = 0;
    /// Returns the samples per window; nothing if the stage doesn't know.
    virtual std::optional<std::int64_t> windowSamples() const = 0;
    virtual std::optional<FeatureExtractorOutputType>
    logMelSpectrogram(const AudioProcessorOutputType& fromAudio) = 0;
};

} // namespace auralex
