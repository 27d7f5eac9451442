#include "VantorAudio/UnifiedStreaming/UnifiedConfig.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace vantor {

std::span<const NemotronUnifiedLanguage> NemotronUnifiedLanguage::all() {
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
    return language ? fmt::format("Nemotron Unified ASR 0.6B ({})", language->rawValue)
                    : "Parakeet Unified 0.6B";
}

namespace {

std::string fileName(const UnifiedModelFamily& family, std::string_view role) {
    return fmt::format("{}_unified_{}.mlmodelc", family.language ? "nemotron" : "parakeet", role);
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
    // The first window has to wait for its right context, too. The next ones move on by one chunk.
    std::int64_t end =
        consumedSamples + config.chunkSamples() + (consumedSamples == 0 ? config.rightSamples() : 0);
    if (totalSamples < end) {
        if (!isFinal || consumedSamples > totalSamples || totalSamples <= 0) return std::nullopt;
        end = totalSamples; // even without new sound, as frames were held back
    }
    finalFlushEmitted = isFinal && end >= totalSamples;
    const std::int64_t frame = config.frameSamples;
    const std::int64_t startFrame =
        (std::max<std::int64_t>(0, end - config.windowSamples()) + frame - 1) / frame;
    consumedSamples = end;
    return Plan{startFrame * frame, end, startFrame, finalFlushEmitted ? 0 : config.rightFrames};
}

} // namespace vantor
