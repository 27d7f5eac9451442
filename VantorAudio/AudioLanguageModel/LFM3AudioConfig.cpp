#include "VantorAudio/AudioLanguageModel/LFM3AudioConfig.h"

#include "Platform/Audio/SampleConverter.h"

namespace vantor::LFM3AudioConfig {

Prompt asrPrompt(const std::optional<std::string>& language) {
    const std::string instruction = language ? "Perform ASR in " + *language + "." : "Perform ASR.";
    return {"<|startoftext|><|im_start|>system\n" + instruction + "<|im_end|>\n<|im_start|>user\n",
            "<|im_end|>\n<|im_start|>assistant\n"};
}

std::vector<std::span<const float>> splitLongAudio(std::span<const float> samples, const Split& split) {
    const auto samplesIn = [&](double seconds) { return std::size_t(seconds * split.sampleRate); };
    const std::size_t longestUnsplit = samplesIn(split.singlePass),
                      longestPiece = samplesIn(split.maxSegment), searchedLength = samplesIn(split.search);
    if (samples.size() <= longestUnsplit) return {samples};
    const std::size_t frame = samplesIn(0.02); // cuts in the middle of the quietest 20 ms
    const auto energyOf = [&](std::size_t index) -> double {
        float sample = samples[index];
        platform::replaceInvalidSamples(
            {&sample, 1}); // otherwise the running sum would never recover from NaN
        return sample * sample;
    };
    std::vector<std::span<const float>> pieces;
    std::size_t start = 0;
    while (samples.size() - start > longestPiece) {
        const std::size_t boundary = start + longestPiece;
        std::size_t quietest = boundary - searchedLength; // where the quietest 20 ms begin
        double energy = 0;                                // of 20 ms
        for (std::size_t i = quietest; i < quietest + frame; ++i) energy += energyOf(i);
        double lowest = energy;
        for (std::size_t i = quietest + 1; i <= boundary - frame; ++i) {
            // One sample later, the 20 ms have a new last sample, and lack the old first one.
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
