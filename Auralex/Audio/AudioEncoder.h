#pragma once

#include "Auralex/Audio/AudioEncoding.h"
#include "Auralex/Models/WhisperMLModel.h"

namespace auralex {

/// Encodes windows of audio with the neural network "AudioEncoder". Several threads may do so at once.
class AudioEncoder : public AudioEncoding, public WhisperMLModel {
public:
    /// Runs large matrix products in 8 bits, which is faster and nearly as precise.
    AudioEncoder() {
        minQuantizedMatrixWidth = platform::MLModelConfiguration::recommendedQuantizedMatrixWidth;
    }

    /// Returns how many values describe one frame, or nothing if no model is loaded.
    std::optional<std::int64_t> embedSize() const override;
    /// Returns the number of frames in a window, or nothing if no model is loaded.
    std::optional<std::int64_t> sequenceLength() const;
    /// Throws WhisperError, CancellationError and what the network throws.
    std::optional<AudioEncoderOutputType> encodeFeatures(const FeatureExtractorOutputType& features) override;
};

} // namespace auralex
