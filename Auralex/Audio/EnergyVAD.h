#pragma once

#include "Auralex/Audio/VoiceActivityDetector.h"

namespace auralex {

/// Treats everything that is loud enough as a voice. Frames last 0.1 s by default.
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

    const float energyThreshold; ///< frames with a greater root mean square have a voice
};

} // namespace auralex
