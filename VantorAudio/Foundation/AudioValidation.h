#pragma once

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Whether a recording is fit for speaker recognition.
struct AudioValidationResult {
    bool isValid = false;
    float durationSeconds = 0;
    std::vector<std::string> issues;
    bool operator==(const AudioValidationResult&) const = default;
};

namespace AudioValidation {

/// At least a second of sound that isn't silence, at 16 kHz.
AudioValidationResult validateAudio(std::span<const float> samples);
/// A speaker's embedding is made of finite numbers and isn't near zero.
bool validateEmbedding(std::span<const float> embedding);

} // namespace AudioValidation
} // namespace vantor
