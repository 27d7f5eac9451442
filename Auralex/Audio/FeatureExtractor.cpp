#include "Auralex/Audio/FeatureExtractor.h"

#include "Auralex/Models/WhisperError.h"
#include "Platform/Tasks/Cancellation.h"

namespace auralex {

using tensyl::ModelUtilities::getModelInputDimension;
using tensyl::ModelUtilities::getModelOutputDimension;

// The output "melspectrogram_features" has the shape [1, frequency bands, 1, frames].
std::optional<std::int64_t> FeatureExtractor::melCount() const {
    return getModelOutputDimension(model(), "melspectrogram_features", 1);
}

std::optional<std::int64_t> FeatureExtractor::windowSamples() const {
    return getModelInputDimension(model(), "audio", 0);
}

std::optional<FeatureExtractorOutputType>
FeatureExtractor::logMelSpectrogram(const AudioProcessorOutputType& fromAudio) {
    const platform::MLMultiArray* audio = fromAudio.multiArrayValue();
    if (!audio)
        throw WhisperError(WhisperError::Case::audioProcessingFailed,
                           "FeatureExtractor input must be MLMultiArray");
    const auto network = model();
    if (!network) throw WhisperError(WhisperError::Case::modelsUnavailable, "Models are unavailable");
    platform::checkCancellation();
    return MelSpectrogramOutput(network->prediction(MelSpectrogramInput(*audio))).melspectrogram_features();
}

} // namespace auralex
