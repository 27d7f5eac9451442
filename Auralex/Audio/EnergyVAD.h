#pragma once

#include "Auralex/Audio/VoiceActivityDetector.h"

namespace auralex {

/// Hears a voice wherever it is loud enough. By default in frames of 0.1 s.
class EnergyVAD : public VoiceActivityDetector {
public:
    static constexpr float defaultEnergyThreshold = 0.02f;

    explicit EnergyVAD(int sampleRate = 16'000, int frameLengthSamples = 1'600, int frameOverlapSamples = 0,
                       float energyThreshold = defaultEnergyThreshold)
        : VoiceActivityDetector(sampleRate, frameLengthSamples, frameOverlapSamples),
          energyThreshold(energyThreshold) {}
    /// Frame length and overlap in seconds.
    static EnergyVAD withSeconds(int sampleRate, float frameLength, float frameOverlap,
                                 float energyThreshold = defaultEnergyThreshold);

    std::vector<bool> voiceActivity(std::span<const float> samples) const override;

    const float energyThreshold; ///< root mean square of a frame's samples, above which it has a voice
};

} // namespace auralex
