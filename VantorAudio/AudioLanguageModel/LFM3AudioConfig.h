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

/// The runtimes for which the model exists. Only `coreML` is supported here.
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
/// The decoder reads rows of this many numbers. A row stands for a token of text or 80 ms of audio.
constexpr int hiddenSize = 2048;

/// The ids of tokens with a special meaning.
namespace Token {
constexpr std::int32_t audio = 125031; ///< in a prompt, stands for 80 ms of audio
/// `audio`, and another placeholder that isn't used here. Neither is ever part of an answer.
constexpr std::array<std::int32_t, 2> placeholders{audio, 125032};
constexpr std::array<std::int32_t, 2> eos{124900, 125014}; ///< tokens that end an answer
} // namespace Token

/// The decoder has separate networks for each number of rows per call. (A row stands for a token or 80 ms of
/// audio.) To save time at the start, the networks for 13 and 16 rows are loaded only on first use.
constexpr std::array<int, 2> deferredPrefillRows{13, 16};

constexpr bool contains(std::span<const std::int32_t> ids, std::int32_t id) {
    return std::find(ids.begin(), ids.end(), id) != ids.end();
}

/// A prompt that asks for a transcript: the text before the audio, and the text after it.
struct Prompt {
    std::string prefix, suffix;
};
/// Returns the prompt for a recording. `language` is an English name such as "French".
Prompt asrPrompt(const std::optional<std::string>& language);

/// How to split a long recording; one slightly longer than a piece stays whole. Times are in seconds.
struct Split {
    double maxSegment = 30; ///< maximum length of a piece, if the recording must be split
    double singlePass = 40; ///< longest recording that needn't be split
    double search = 5;      ///< how much shorter than the maximum a piece may be, to end in a pause
    int sampleRate = LFM3AudioConfig::sampleRate;
};
/// Cuts a long recording where it is quietest. The pieces contain all samples, in order.
std::vector<std::span<const float>> splitLongAudio(std::span<const float> samples, const Split& split = {});

} // namespace LFM3AudioConfig
} // namespace vantor
