#include "VantorAudio/Live/StreamingModelVariant.h"

#include "VantorAudio/EndOfUtterance/StreamingEouAsrManager.h"
#include "VantorAudio/NemotronStreaming/StreamingNemotronAsrManager.h"
#include "VantorAudio/UnifiedStreaming/StreamingUnifiedAsrManager.h"
#include "VantorAudio/UnifiedStreaming/UnifiedAsrManager.h"

#include <algorithm>
#include <array>
#include <vector>

namespace vantor {

using Variant = StreamingModelVariant;

namespace {

using platform::MLModelConfiguration;

/// The name of a family, and the function that creates a recogniser for one of its variants.
struct Engine {
    Variant::EngineFamily family;
    std::string_view name;
    std::unique_ptr<StreamingAsrManager> (*make)(const Variant& variant,
                                                 const MLModelConfiguration& configuration);
};

constexpr std::array engines{
    Engine{Variant::EngineFamily::parakeetEou, "parakeet-eou",
           [](const Variant& variant,
              const MLModelConfiguration& configuration) -> std::unique_ptr<StreamingAsrManager> {
               return std::make_unique<StreamingEouAsrManager>(StreamingEouAsrManager::Settings{
                   .configuration = configuration, .chunkSize = variant.eouChunkSize.value()});
           }},
    Engine{Variant::EngineFamily::nemotron, "nemotron",
           [](const Variant& variant,
              const MLModelConfiguration& configuration) -> std::unique_ptr<StreamingAsrManager> {
               return std::make_unique<StreamingNemotronAsrManager>(configuration,
                                                                    variant.nemotronChunkSize.value());
           }},
    Engine{Variant::EngineFamily::parakeetUnified, "parakeet-unified",
           [](const Variant& variant,
              const MLModelConfiguration& configuration) -> std::unique_ptr<StreamingAsrManager> {
               constexpr auto precision = UnifiedEncoderPrecision::int8;
               if (variant.unifiedConfig)
                   return std::make_unique<StreamingUnifiedAsrManager>(*variant.unifiedConfig, precision,
                                                                       configuration);
               // The variant is for whole recordings.
               return std::make_unique<UnifiedAsrManager>(UnifiedConfig{}, precision, configuration);
           }},
};

const Engine& engineOf(Variant::EngineFamily family) {
    return *std::ranges::find(engines, family, &Engine::family);
}

} // namespace

std::span<const Variant> Variant::allCases() {
    static const std::vector<Variant> variants = [] {
        using enum EngineFamily;
        const auto eou = [](const char* name, const char* title, StreamingChunkSize size) {
            return Variant{name, title, vantor::repo(size), parakeetEou, size};
        };
        const auto nemotronOf = [](const char* name, const char* title, NemotronChunkSize size) {
            return Variant{name, title, vantor::repo(size), nemotron, {}, size};
        };
        // The name tells the length of a chunk plus the sound after it: 13 + 13 frames of 80 ms are 2080 ms.
        const auto unified = [](const char* name, const char* title, const UnifiedConfig& config) {
            return Variant{.rawValue = name,
                           .displayName = title,
                           .repo = Repo::parakeetUnified,
                           .engineFamily = parakeetUnified,
                           .unifiedConfig = config};
        };
        return std::vector<Variant>{
            eou("parakeet-eou-160ms", "Parakeet EOU 120M (160ms)", StreamingChunkSize::ms160),
            eou("parakeet-eou-320ms", "Parakeet EOU 120M (320ms)", StreamingChunkSize::ms320),
            eou("parakeet-eou-1280ms", "Parakeet EOU 120M (1280ms)", StreamingChunkSize::ms1280),
            nemotronOf("nemotron-2240ms", "Nemotron 0.6B (2240ms)", NemotronChunkSize::ms2240),
            nemotronOf("nemotron-1120ms", "Nemotron 0.6B (1120ms)", NemotronChunkSize::ms1120),
            nemotronOf("nemotron-560ms", "Nemotron 0.6B (560ms)", NemotronChunkSize::ms560),
            unified("parakeet-unified-2080ms", "Parakeet Unified 0.6B (2080ms)",
                    {.chunkFrames = 13, .rightFrames = 13}),
            unified("parakeet-unified-1120ms", "Parakeet Unified 0.6B (1120ms)",
                    {.chunkFrames = 7, .rightFrames = 7}),
            unified("parakeet-unified-320ms", "Parakeet Unified 0.6B (320ms)",
                    {.chunkFrames = 2, .rightFrames = 2}),
            unified("parakeet-unified-640ms", "Parakeet Unified 0.6B (640ms)",
                    {.chunkFrames = 7, .rightFrames = 1}),
            {"parakeet-unified-offline-15s", "Parakeet Unified 0.6B (offline 15s batch)",
             Repo::parakeetUnified, parakeetUnified}};
    }();
    return variants;
}

const Variant* Variant::of(std::string_view rawValue) {
    const auto found = std::ranges::find(allCases(), rawValue, &Variant::rawValue);
    return found == allCases().end() ? nullptr : &*found;
}

std::string_view rawValue(Variant::EngineFamily family) { return engineOf(family).name; }
std::optional<Variant::EngineFamily> engineFamily(std::string_view text) {
    const auto* const found = std::ranges::find(engines, text, &Engine::name);
    return found == engines.end() ? std::nullopt : std::optional(found->family);
}

std::unique_ptr<StreamingAsrManager>
Variant::createManager(const platform::MLModelConfiguration& configuration) const {
    return engineOf(engineFamily).make(*this, configuration);
}

} // namespace vantor
