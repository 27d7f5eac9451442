#include "VantorAudio/AudioLanguageModel/LFM3AudioConfig.h"

#include "Platform/Audio/SampleConverter.h"

namespace vantor::LFM3AudioConfig {

Prompt asrPrompt(const std::optional<std::string>& language) {
    const std::string instruction = language ? "Perform ASR in " + *language + "." : "Perform ASR.";
    return {"<|startoftext|><|im_start|>system\n" + instruction + "<|im_end|>\n<|im_start|>user\n",
            "<|im_end|>\n<|im_start|>assistant\n"};
}

std::vector<std::span<const float>> splitLongAudio(std::span<const float> samples, const Split& split) {
    const auto lengthOf = [&](double seconds) { return std::size_t(seconds * split.sampleRate); };
    if (samples.size() <= lengthOf(split.singlePass)) return {samples};
    // The cut is in the middle of the quietest 20 ms.
    const std::size_t frame = lengthOf(0.02), longest = lengthOf(split.maxSegment),
                      search = lengthOf(split.search);
    const auto energyOf = [&](std::size_t index) {
        float sample = samples[index];
        platform::replaceInvalidSamples(
            {&sample, 1}); // otherwise the running sum would never recover from NaN
        const float square = sample * sample;
        return double(square);
    };
    std::vector<std::span<const float>> pieces;
    std::size_t start = 0;
    while (samples.size() - start > longest) {
        // `energy` is the energy of 20 ms of sound. From sample to sample, one square is added and one
        // subtracted.
        const std::size_t boundary = start + longest;
        std::size_t quietest = boundary - search;
        double energy = 0;
        for (std::size_t i = quietest; i < quietest + frame; ++i) energy += energyOf(i);
        double lowest = energy;
        for (std::size_t i = quietest + 1; i <= boundary - frame; ++i) {
            energy = energy + energyOf(i + frame - 1) - energyOf(i - 1);
            if (energy >= lowest) continue;
            lowest = energy;
            quietest = i;
        }
        const std::size_t cut = quietest + frame / 2;
        pieces.push_back(samples.subspan(start, cut - start));
        start = cut;
    }
    pieces.push_back(samples.subspan(start));
    return pieces;
}

} // namespace vantor::LFM3AudioConfig
