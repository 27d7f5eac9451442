#pragma once

#include "Auralex/Audio/AudioEncoding.h"
#include "Auralex/Models/WhisperMLModel.h"

namespace auralex {

/// Encodes audio for the text decoder with the neural network "AudioEncoder". It processes one window at a
/// time, which is a stretch of audio of usually 30 s. Several threads may encode at once.
class AudioEncoder : public AudioEncoding, public WhisperMLModel {
public:
    /// Creates an encoder without a model. It will multiply large matrices in 8 bits, which is faster and
    /// nearly as precise.
    AudioEncoder() {
        minQuantizedMatrixWidth = platform::MLModelConfiguration::recommendedQuantizedMatrixWidth;
    }

    /// Returns how many values describe one frame of audio, or nothing if no model is loaded.
    std::optional<std::int64_t> embedSize() const override;
    /// Returns the number of frames in a window, or nothing if no model is loaded.
    std::optional<std::int64_t> sequenceLength() const;
    /// Throws WhisperError, CancellationError and what the network throws.
    std::optional<AudioEncoderOutputType> encodeFeatures(const FeatureExtractorOutputType& features) override;
};

} // namespace auralex
