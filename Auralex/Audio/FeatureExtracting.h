#pragma once

#include "Auralex/Models/ModelFeatures.h"

#include <cstdint>
#include <optional>

namespace auralex {

/// The stage of a transcription that turns a window of samples into a mel spectrogram: the loudness of each
/// band of frequencies over time.
class FeatureExtracting {
public:
    virtual ~FeatureExtracting() = default;
    /// Returns the number of frequency bands, or nothing if the stage doesn't know.
    virtual std::optional<std::int64_t> melCount() const = 0;
    /// Returns the number of samples in a window, or nothing if the stage doesn't know.
    virtual std::optional<std::int64_t> windowSamples() const = 0;
    /// Returns the spectrogram of one window. The transcription fails if this returns nothing.
    virtual std::optional<FeatureExtractorOutputType>
    logMelSpectrogram(const AudioProcessorOutputType& fromAudio) = 0;
};

} // namespace auralex
