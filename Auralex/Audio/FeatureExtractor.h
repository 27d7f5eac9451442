#pragma once

#include "Auralex/Audio/FeatureExtracting.h"
#include "Auralex/Models/WhisperMLModel.h"

namespace auralex {

/// Computes mel spectrograms with the neural network "MelSpectrogram". Several threads may do so at once.
class FeatureExtractor : public FeatureExtracting, public WhisperMLModel {
public:
    std::optional<std::int64_t> melCount() const override;
    std::optional<std::int64_t> windowSamples() const override;
    /// Throws WhisperError, CancellationError and what the network throws.
    std::optional<FeatureExtractorOutputType>
    logMelSpectrogram(const AudioProcessorOutputType& fromAudio) override;
};

} // namespace auralex
