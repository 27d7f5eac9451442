#pragma once

#include "Auralex/Audio/VoiceActivityDetector.h"

namespace auralex {

/// Detects voice activity (VAD) by the loudness alone, so every loud sound counts as a voice. By default, it
/// examines frames of 0.1 s.
class EnergyVAD : public VoiceActivityDetector {
public:
    static constexpr float defaultEnergyThreshold = 0.02f; ///< about -34 dB

    explicit EnergyVAD(int sampleRate = 16'000, int frameLengthSamples = 1'600, int frameOverlapSamples = 0,
                       float energyThreshold = defaultEnergyThreshold)
        : VoiceActivityDetector(sampleRate, frameLengthSamples, frameOverlapSamples),
          energyThreshold(energyThreshold) {}
    /// Creates a detector whose frame length and overlap are given in seconds.
    static EnergyVAD withSeconds(int sampleRate, float frameLength, float frameOverlap,
                                 float energyThreshold = defaultEnergyThreshold);

    std::vector<bool> voiceActivity(std::span<const float> samples) const override;

    /// A frame has a voice if the root mean square of its samples is greater.
    const float energyThreshold;
};

} // namespace auralex
