#pragma once

#include "Auralex/Audio/AudioEncoding.h"
#include "Auralex/Models/WhisperMLModel.h"

namespace auralex {

/// The encoder, based on the network "AudioEncoder". Thread-safe.
class AudioEncoder : public AudioEncoding, public WhisperMLModel {
public:
    AudioEncoder() { minEightBitWidth = platform::MLModelConfiguration::recommendedEightBitWidth; }

    std::optional<std::int64_t> embedSize() const override;
    std::optional<std::int64_t> sequenceLength() const; ///< frames per window
    /// Throws WhisperError, CancellationError and what the network throws.
    std::optional<AudioEncoderOutputType> encodeFeatures(const FeatureExtractorOutputType& features) override;
};

} // namespace auralex
