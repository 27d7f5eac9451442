#pragma once

#include "Auralex/Audio/AudioEncoding.h"
#include "Auralex/Models/WhisperMLModel.h"

#include <memory>
#include <vector>

namespace auralex {

/// The encoder, by the network "AudioEncoder". Any number of threads.
class AudioEncoder : public AudioEncoding, public WhisperMLModel {
public:
    AudioEncoder() { eightBitWidth = platform::MLModelConfiguration::worthEightBits; }

    std::optional<std::int64_t> embedSize() const override;
    std::optional<std::int64_t> sequenceLength() const; ///< frames a window
    /// Throws WhisperError, CancellationError and what the network throws. Nobody may change the result:
    /// whoever asks for the same sound again, say for its text without times, gets it at once.
    std::optional<AudioEncoderOutputType> encodeFeatures(const FeatureExtractorOutputType& features) override;
    void setModel(std::optional<platform::MLModel> model) override;

private:
    struct Window {
        std::vector<float> features;
        AudioEncoderOutputType output;
    };
    tensyl::PropertyLock<std::shared_ptr<const Window>> latest_;
};

} // namespace auralex
