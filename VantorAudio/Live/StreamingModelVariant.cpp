#include "VantorAudio/Live/StreamingModelVariant.h"

#include "VantorAudio/EndOfUtterance/StreamingEouAsrManager.h"
#include "VantorAudio/NemotronStreaming/StreamingNemotronAsrManager.h"
#include "VantorAudio/UnifiedStreaming/StreamingUnifiedAsrManager.h"
#include "VantorAudio/UnifiedStreaming/UnifiedAsrManager.h"

#include <algorithm>
#include <vector>

namespace vantor {

using Variant = StreamingModelVariant;

std::span<const Variant> Variant::allCases() {
    static const std::vector<Variant> variants = [] {
        using enum EngineFamily;
        const auto eou = [](const char* name, const char* title, StreamingChunkSize size) {
            return Variant{name, title, geometry(size).repo, parakeetEou, size};
        };
        const auto nemotronOf = [](const char* name, const char* title, NemotronChunkSize size) {
            return Variant{name, title, vantor::repo(size), nemotron, {}, size};
        };
        const auto unified = [](const char* name, const char* title, int chunkFrames, int rightFrames) {
            return Variant{name,
                           title,
                           Repo::parakeetUnified,
                           parakeetUnified,
                           {},
                           {},
                           UnifiedConfig{.chunkFrames = chunkFrames, .rightFrames = rightFrames}};
        };
        return std::vector<Variant>{
            eou("parakeet-eou-160ms", "Parakeet EOU 120M (160ms)", StreamingChunkSize::ms160),
            eou("parakeet-eou-320ms", "Parakeet EOU 120M (320ms)", StreamingChunkSize::ms320),
            eou("parakeet-eou-1280ms", "Parakeet EOU 120M (1280ms)", StreamingChunkSize::ms1280),
            nemotronOf("nemotron-2240ms", "Nemotron 0.6B (2240ms)", NemotronChunkSize::ms2240),
            nemotronOf("nemotron-1120ms", "Nemotron 0.6B (1120ms)", NemotronChunkSize::ms1120),
            nemotronOf("nemotron-560ms", "Nemotron 0.6B (560ms)", NemotronChunkSize::ms560),
            unified("parakeet-unified-2080ms", "Parakeet Unified 0.6B (2080ms)", 13, 13),
            unified("parakeet-unified-1120ms", "Parakeet Unified 0.6B (1120ms)", 7, 7),
            unified("parakeet-unified-320ms", "Parakeet Unified 0.6B (320ms)", 2, 2),
            unified("parakeet-unified-640ms", "Parakeet Unified 0.6B (640ms)", 7, 1),
            {"parakeet-unified-offline-15s", "Parakeet Unified 0.6B (offline 15s batch)",
             Repo::parakeetUnified, parakeetUnified}};
    }();
    return variants;
}

const Variant* Variant::of(std::string_view rawValue) {
    const auto found = std::ranges::find(allCases(), rawValue, &Variant::rawValue);
    return found == allCases().end() ? nullptr : &*found;
}

std::string_view rawValue(Variant::EngineFamily family) {
    switch (family) {
    case Variant::EngineFamily::parakeetEou:
        return "parakeet-eou";
    case Variant::EngineFamily::nemotron:
        return "nemotron";
    case Variant::EngineFamily::parakeetUnified:
        break;
    }
    return "parakeet-unified";
}
std::optional<Variant::EngineFamily> engineFamily(std::string_view text) {
    const auto found = std::ranges::find(
        Variant::allCases(), text, [](const Variant& variant) { return rawValue(variant.engineFamily); });
    return found == Variant::allCases().end() ? std::nullopt : std::optional(found->engineFamily);
}

std::unique_ptr<StreamingAsrManager>
Variant::createManager(const platform::MLModelConfiguration& configuration) const {
    if (eouChunkSize)
        return std::make_unique<StreamingEouAsrManager>(
            StreamingEouAsrManager::Settings{.configuration = configuration, .chunkSize = *eouChunkSize});
    if (nemotronChunkSize)
        return std::make_unique<StreamingNemotronAsrManager>(configuration, *nemotronChunkSize);
    if (unifiedConfig)
        return std::make_unique<StreamingUnifiedAsrManager>(*unifiedConfig, UnifiedEncoderPrecision::int8,
                                                            configuration);
    return std::make_unique<UnifiedAsrManager>(UnifiedConfig{}, UnifiedEncoderPrecision::int8, configuration);
}

} // namespace vantor
