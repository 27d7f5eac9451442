#include "Auralex/Audio/EnergyVAD.h"

#include "Auralex/Audio/AudioProcessor.h"
#include "Platform/Text/Numbers.h"

namespace auralex {

EnergyVAD EnergyVAD::withSeconds(int sampleRate, float frameLength, float frameOverlap,
                                 float energyThreshold) {
    const auto samplesIn = [&](float seconds) {
        const float samples = seconds * static_cast<float>(sampleRate);
        return static_cast<int>(platform::numbers::truncated(samples).value_or(0));
    };
    return EnergyVAD(sampleRate, samplesIn(frameLength), samplesIn(frameOverlap), energyThreshold);
}

std::vector<bool> EnergyVAD::voiceActivity(std::span<const float> samples) const {
    const std::size_t length = frameLengthSamples;
    return AudioProcessor::calculateVoiceActivityInChunks(samples, (samples.size() + length - 1) / length,
                                                          length, frameOverlapSamples, energyThreshold);
}

} // namespace auralex
