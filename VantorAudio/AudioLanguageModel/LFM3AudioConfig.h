#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// The model's runtimes. Only `coreML` is supported.
enum class LFM3AudioBackend { coreML, coreAI };
constexpr std::string_view rawValue(LFM3AudioBackend backend) {
    return backend == LFM3AudioBackend::coreML ? "coreml" : "coreai";
}
constexpr std::optional<LFM3AudioBackend> lfm3AudioBackend(std::string_view text) {
    for (const auto backend : {LFM3AudioBackend::coreML, LFM3AudioBackend::coreAI})
        if (rawValue(backend) == text) return backend;
    return std::nullopt;
}

/// Settings shared by the parts of the audio language model.
namespace LFM3AudioConfig {

constexpr int sampleRate = 16000;
constexpr int hiddenSize = 2048; ///< values per row, both for audio and for tokens

namespace Token {
constexpr std::int32_t audio = 125031; ///< in a prompt, placeholder for one row of audio
constexpr std::array<std::int32_t, 2> placeholders{audio, 125032};
constexpr std::array<std::int32_t, 2> eos{124900, 125014};
} // namespace Token

/// Decoder functions with these numbers of rows per call are loaded on first use.
constexpr std::array<int, 2> deferredPrefillRows{13, 16};

constexpr bool contains(std::span<const std::int32_t> ids, std::int32_t id) {
    return std::find(ids.begin(), ids.end(), id) != ids.end();
}

/// The text before and after the audio of a recording.
struct Prompt {
    std::string prefix, suffix;
};
Prompt asrPrompt(const std::optional<std::string>& language);

struct Split {
    double maxSegment = 30; ///< in seconds, like the next two
    double singlePass = 40; ///< recordings up to this length aren't split
    double search = 5;      ///< how far before the maximum length to look for silence
    int sampleRate = LFM3AudioConfig::sampleRate;
};
/// Cuts a long recording where it is quietest. The pieces contain all samples, in order.
std::vector<std::span<const float>> splitLongAudio(std::span<const float> samples, const Split& split = {});

} // namespace LFM3AudioConfig
} // namespace vantor
