#include "VantorAudio/UnifiedStreaming/UnifiedConfig.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace vantor {

std::span<const NemotronUnifiedLanguage> NemotronUnifiedLanguage::all() {
    // Each language's code and its `promptId`, a number that the encoder has learnt.
    static constexpr std::array<NemotronUnifiedLanguage, 26> languages{
        {{"auto", 127}, {"bg", 30}, {"cs", 22},  {"da", 25}, {"de", 9},  {"el", 21}, {"en", 0},
         {"es", 3},     {"et", 60}, {"fi", 26},  {"fr", 8},  {"hr", 29}, {"hu", 23}, {"it", 15},
         {"lt", 31},    {"lv", 61}, {"mt", 102}, {"nl", 16}, {"pl", 17}, {"pt", 13}, {"ro", 20},
         {"ru", 11},    {"sk", 28}, {"sl", 62},  {"sv", 24}, {"uk", 19}}};
    return languages;
}

std::optional<NemotronUnifiedLanguage> NemotronUnifiedLanguage::of(std::string_view rawValue) {
    const auto found = std::ranges::find(all(), rawValue, &NemotronUnifiedLanguage::rawValue);
    return found == all().end() ? std::nullopt : std::optional(*found);
}

std::string UnifiedModelFamily::displayName() const {
    return isMultilingual() ? fmt::format("Nemotron Unified ASR 0.6B ({})", language->rawValue)
                            : "Parakeet Unified 0.6B";
}

namespace {

std::string fileName(const UnifiedModelFamily& family, std::string_view role) {
    return fmt::format("{}_unified_{}.mlmodelc", family.isMultilingual() ? "nemotron" : "parakeet", role);
}
const char* suffixOf(UnifiedEncoderPrecision precision) {
    return precision == UnifiedEncoderPrecision::int8 ? "_int8" : "";
}

} // namespace

std::string UnifiedModelFamily::decoderFile() const { return fileName(*this, "decoder"); }
std::string UnifiedModelFamily::jointDecisionFile() const {
    return fileName(*this, "joint_decision_single_step");
}
std::string UnifiedModelFamily::offlineEncoderFile(UnifiedEncoderPrecision precision) const {
    return fileName(*this, fmt::format("encoder{}", suffixOf(precision)));
}
std::string UnifiedModelFamily::streamingEncoderFile(UnifiedEncoderPrecision precision,
                                                     const std::string& contextSuffix) const {
    return fileName(*this, fmt::format("encoder_streaming_{}{}", contextSuffix, suffixOf(precision)));
}

std::string UnifiedConfig::contextSuffix() const {
    return fmt::format("{}_{}_{}", leftFrames, chunkFrames, rightFrames);
}

std::int64_t UnifiedBatchLayout::overlapSamples() const {
    // 2 s in whole frames, but never more than half of a window, so that each window has new sound.
    return std::min(windowSamples() / 2, 2 * config.sampleRate) / config.frameSamples * config.frameSamples;
}

std::vector<std::int64_t> UnifiedBatchLayout::chunkStarts(std::int64_t totalSamples) const {
    if (totalSamples < 1) return {};
    std::vector<std::int64_t> starts{0};
    const std::int64_t stride = windowSamples() - overlapSamples();
    // A window that would only repeat the end of the previous one is left out.
    for (std::int64_t start = stride; start + overlapSamples() < totalSamples; start += stride)
        starts.push_back(start);
    return starts;
}

std::optional<UnifiedStreamingWindower::Plan> UnifiedStreamingWindower::nextWindow(std::int64_t totalSamples,
                                                                                   bool isFinal) {
    if (finalFlushEmitted) return std::nullopt;
    // The first window consists of a chunk and its right context. Each later window ends one chunk further.
    std::int64_t end =
        consumedSamples + config.chunkSamples() + (consumedSamples == 0 ? config.rightSamples() : 0);
    if (totalSamples < end) {
        if (!isFinal || consumedSamples > totalSamples || totalSamples <= 0) return std::nullopt;
        // The final window also decodes the frames that the previous one has held back. So it is needed even
        // if there is no new sound.
        end = totalSamples;
    }
    finalFlushEmitted = isFinal && end >= totalSamples;
    const std::int64_t frameSamples = config.frameSamples;
    const std::int64_t earliestStart = std::max<std::int64_t>(0, end - config.windowSamples());
    const std::int64_t startFrame = (earliestStart + frameSamples - 1) / frameSamples; // rounded up
    consumedSamples = end;
    return Plan{.startSample = startFrame * frameSamples,
                .endSample = end,
                .startFrame = startFrame,
                .heldBackFrames = finalFlushEmitted ? 0 : config.rightFrames};
}

} // namespace vantor
