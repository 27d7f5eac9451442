#include "Auralex/Audio/AudioEncoder.h"

#include "Auralex/Models/WhisperError.h"
#include "Platform/Tasks/Cancellation.h"

namespace auralex {

using tensyl::ModelUtilities::getModelOutputDimension;

// The output "encoder_output_embeds" has the shape [1, values per frame, 1, frames].
std::optional<std::int64_t> AudioEncoder::embedSize() const {
    return getModelOutputDimension(model(), "encoder_output_embeds", 1);
}

std::optional<std::int64_t> AudioEncoder::sequenceLength() const {
    return getModelOutputDimension(model(), "encoder_output_embeds", 3);
}

std::optional<AudioEncoderOutputType>
AudioEncoder::encodeFeatures(const FeatureExtractorOutputType& features) {
    const platform::MLMultiArray* mel = features.multiArrayValue();
    if (!mel)
        throw WhisperError(WhisperError::Case::audioProcessingFailed,
                           "AudioEncoder input must be MLMultiArray");
    const auto network = model();
    if (!network) throw WhisperError(WhisperError::Case::modelsUnavailable, "Models are unavailable");
    platform::checkCancellation();
    return AudioEncoderOutput(network->prediction(AudioEncoderInput(*mel))).encoder_output_embeds();
}

} // namespace auralex
