#pragma once

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Whether a recording is suitable for speaker recognition.
struct AudioValidationResult {
    bool isValid = false;
    float durationSeconds = 0;
    std::vector<std::string> issues;
    bool operator==(const AudioValidationResult&) const = default;
};

namespace AudioValidation {

/// Requires at least a second of sound at 16 kHz that isn't too quiet.
AudioValidationResult validateAudio(std::span<const float> samples);
/// Returns whether a speaker's embedding, the numbers that describe a voice, can be used: all numbers are
/// finite, and they aren't all close to zero.
bool validateEmbedding(std::span<const float> embedding);

} // namespace AudioValidation
} // namespace vantor
