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

/// The model's runtimes. Only `coreML` loads.
enum class LFM3AudioBackend { coreML, coreAI };
constexpr std::string_view rawValue(LFM3AudioBackend backend) {
    return backend == LFM3AudioBackend::coreML ? "coreml" : "coreai";
}
constexpr std::optional<LFM3AudioBackend> lfm3AudioBackend(std::string_view text) {
    for (const auto backend : {LFM3AudioBackend::coreML, LFM3AudioBackend::coreAI})
        if (rawValue(backend) == text) return backend;
    return std::nullopt;
}

/// What the parts of the audio language model share.
namespace LFM3AudioConfig {

constexpr int sampleRate = 16000;
constexpr int hiddenSize = 2048; ///< values of a row, whether it stands for sound or a token

namespace Token {
constexpr std::int32_t audio = 125031; ///< in a prompt, one for each row of sound
constexpr std::array<std::int32_t, 2> placeholders{audio, 125032};
constexpr std::array<std::int32_t, 2> eos{124900, 125014};
} // namespace Token

/// Rows a call of the decoder's functions that are loaded when first needed.
constexpr std::array<int, 2> deferredPrefillRows{13, 16};

constexpr bool contains(std::span<const std::int32_t> ids, std::int32_t id) {
    return std::find(ids.begin(), ids.end(), id) != ids.end();
}

/// What stands before and behind the sound of a recording.
struct Prompt {
    std::string prefix, suffix;
};
Prompt asrPrompt(const std::optional<std::string>& language);

struct Split {
    double maxSegment = 30; ///< seconds, as all of these
    double singlePass = 40; ///< what is no longer stays whole
    double search = 5;      ///< how far before the longest piece's end to look for silence
    int sampleRate = LFM3AudioConfig::sampleRate;
};
/// Cuts a long recording where it is quietest. The pieces are the samples, in order and without gaps.
std::vector<std::span<const float>> splitLongAudio(std::span<const float> samples, const Split& split = {});

} // namespace LFM3AudioConfig
} // namespace vantor
