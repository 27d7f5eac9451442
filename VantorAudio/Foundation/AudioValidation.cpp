#include "VantorAudio/Foundation/AudioValidation.h"

#include "Platform/Compute/VectorMath.h"

#include <algorithm>
#include <cmath>

namespace vantor::AudioValidation {

AudioValidationResult validateAudio(std::span<const float> samples) {
    AudioValidationResult result;
    result.durationSeconds = float(samples.size()) / 16000; // at 16 kHz
    if (result.durationSeconds < 1) result.issues.push_back("Audio too short (minimum 1 second)");
    if (samples.empty()) result.issues.push_back("No audio");
    const float rms =
        samples.empty() ? 0 : std::sqrt(platform::dotProduct(samples, samples) / float(samples.size()));
    // For samples from -1 to 1, 0.01 is 40 dB below the greatest possible volume.
    if (rms < 0.01f) result.issues.push_back("Audio too quiet or silent");
    result.isValid = result.issues.empty();
    return result;
}

bool validateEmbedding(std::span<const float> embedding) {
    // A vector with a length up to 0.1 counts as close to zero.
    return std::all_of(embedding.begin(), embedding.end(), [](float x) { return std::isfinite(x); }) &&
           std::sqrt(platform::dotProduct(embedding, embedding)) > 0.1f;
}

} // namespace vantor::AudioValidation
