#include "VantorAudio/SlidingWindow/SlidingWindowAsrConfig.h"

#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

namespace numbers = platform::numbers;

SlidingWindowAsrConfig SlidingWindowAsrConfig::streaming() {
    SlidingWindowAsrConfig config;
    config.hypothesisChunkSeconds = 1;
    config.confirmationThreshold = 0.8;
    return config;
}

SlidingWindowAsrConfig SlidingWindowAsrConfig::custom(double chunkDuration, double confirmationThreshold) {
    SlidingWindowAsrConfig config;
    config.chunkSeconds = chunkDuration;
    config.hypothesisChunkSeconds = std::min(chunkDuration * 0.5, 1.0); // not used here; callers may read it
    config.confirmationThreshold = confirmationThreshold;
    return config;
}

SlidingWindowAsrConfig SlidingWindowAsrConfig::applying(const TdtConfig& settings) const {
    SlidingWindowAsrConfig config = *this;
    config.tdtConfig = settings;
    return config;
}

SlidingWindowAsrConfig SlidingWindowAsrConfig::applying(std::optional<Language> hint) const {
    SlidingWindowAsrConfig config = *this;
    config.language = hint;
    return config;
}

std::optional<std::int64_t> SlidingWindowAsrConfig::windowSamples() const {
    constexpr std::int64_t longest = std::int64_t(1) << 60; ///< small enough for the sum not to overflow
    std::int64_t sum = 0;
    for (const double seconds : {leftContextSeconds, chunkSeconds, rightContextSeconds}) {
        const auto samples = numbers::truncated(seconds * ASRConstants::sampleRate);
        if (!samples || *samples > longest || *samples < -longest) return std::nullopt;
        sum += *samples;
    }
    return sum;
}

ASRConfig SlidingWindowAsrConfig::asrConfig() const {
    ASRConfig config;
    if (tdtConfig) config.tdtConfig = *tdtConfig;
    return config;
}

void SlidingWindowAsrConfig::validate() const {
    const auto samples = windowSamples();
    if (samples && *samples <= ASRConstants::maxModelSamples) return;
    const auto text = [](double seconds) { return numbers::toText(seconds, /*keepsPointZero=*/true); };
    throw SlidingWindowAsrError::invalidConfiguration(fmt::format(
        "leftContextSeconds + chunkSeconds + rightContextSeconds = {}s ({} samples) exceeds the model's "
        "maximum input of {}s ({} samples at 16 kHz)",
        text(leftContextSeconds + chunkSeconds + rightContextSeconds),
        samples ? fmt::to_string(*samples) : "too many", text(ASRConstants::maxDurationSeconds),
        ASRConstants::maxModelSamples));
}

std::vector<std::string> SlidingWindowTranscriptionUpdate::tokens() const {
    std::vector<std::string> texts;
    for (const TokenTiming& timing : tokenTimings) texts.push_back(timing.token);
    return texts;
}

using Error = SlidingWindowAsrError;

Error Error::streamAlreadyExists(AudioSource source) {
    return {Case::streamAlreadyExists,
            fmt::format("A stream already exists for source: {}", description(source))};
}
Error Error::audioBufferProcessingFailed(const std::exception& cause) {
    return {Case::audioBufferProcessingFailed,
            fmt::format("Audio buffer processing failed: {}", cause.what())};
}
Error Error::audioConversionFailed(const std::exception& cause) {
    return {Case::audioConversionFailed, fmt::format("Audio conversion failed: {}", cause.what())};
}
Error Error::modelProcessingFailed(const std::exception& cause) {
    return {Case::modelProcessingFailed, fmt::format("Model processing failed: {}", cause.what())};
}
Error Error::invalidConfiguration(const std::string& message) {
    return {Case::invalidConfiguration, "Invalid configuration: " + message};
}
Error Error::modelsNotLoaded() { return {Case::modelsNotLoaded, "ASR models have not been loaded"}; }
Error Error::bufferOverflow() { return {Case::bufferOverflow, "Audio buffer overflow occurred"}; }

} // namespace vantor
