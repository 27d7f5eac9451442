#include "VantorAudio/Diarization/Nemotron/Nemotron3Config.h"

#include <fmt/format.h>

namespace vantor {
namespace {

struct Preset {
    std::string_view name;
    std::int64_t chunkLen, chunkRightContext, fifoLen, spkcacheUpdatePeriod; ///< in frames of 80 ms
    std::string_view model;
};
constexpr Preset presets[] = {
    // From long to short delay.
    {"offline", 340, 40, 40, 300, "offline"},
    {"efficient", 48, 4, 264, 222, "efficient"},
    {"low", 9, 4, 264, 222, "low"},
    {"verylow", 6, 2, 264, 222, "verylow"},
    {"ultra", 3, 1, 264, 222, "ultra"},
    // Faster because of a short queue (40 frames). Numbers in a name are the chunk's length.
    {"fast", 9, 4, 40, 40, "fast"},
    {"fast24", 24, 4, 40, 40, "fast24"},
    {"fast32", 32, 4, 40, 40, "fast32"},
    {"fast128", 128, 4, 40, 40, "fast128"},
    // Split networks (`splitGraph`): Nemotron3Models computes the first stage, and the model the rest. Models
    // with "w8a8" compute with 8-bit numbers.
    {"fast32-split", 32, 4, 40, 40, "s32_split"},
    {"fast32-split-w8a8", 32, 4, 40, 40, "s32_split_w8a8"},
    {"c128-split", 128, 4, 40, 40, "c128_split"},
    {"c128-split-w8a8", 128, 4, 40, 40, "c128_split_w8a8"},
    {"c192-split", 192, 4, 40, 40, "c192_split"},
    {"c256-split", 256, 4, 40, 40, "c256_split"},
};

const char* messagePrefix(Nemotron3Error::Case kind) {
    switch (kind) {
    case Nemotron3Error::Case::modelLoadFailed:
        return "Failed to load Nemotron 3 diarization model: ";
    case Nemotron3Error::Case::inferenceFailed:
        return "Nemotron 3 diarization inference failed: ";
    case Nemotron3Error::Case::invalidState:
        break;
    }
    return "Invalid Nemotron 3 diarization state: ";
}

} // namespace

std::optional<Nemotron3Config> Nemotron3Config::preset(std::string_view name) {
    constexpr std::string_view smallWeights = "-int8", extension = ".mlmodelc";
    if (name.ends_with(smallWeights)) {
        auto config = preset(name.substr(0, name.size() - smallWeights.size()));
        if (config)
            config->modelFileName.replace(config->modelFileName.size() - extension.size(), extension.size(),
                                          "_int8.mlmodelc");
        return config;
    }
    for (const Preset& preset : presets) {
        if (preset.name != name) continue;
        Nemotron3Config config;
        config.chunkLen = preset.chunkLen;
        config.chunkRightContext = preset.chunkRightContext;
        config.fifoLen = preset.fifoLen;
        config.spkcacheUpdatePeriod = preset.spkcacheUpdatePeriod;
        config.modelFileName = fmt::format("Nemotron3Diarizer_{}{}", preset.model, extension);
        config.splitGraph = name.find("-split") != name.npos;
        return config;
    }
    return std::nullopt;
}

Nemotron3Error::Nemotron3Error(Case why, const std::string& message)
    : Error(messagePrefix(why) + message), kind(why) {}

} // namespace vantor
