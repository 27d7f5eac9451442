#pragma once

#include "Platform/Models/MLModelConfiguration.h"
#include "VantorAudio/EndOfUtterance/StreamingChunkSize.h"
#include "VantorAudio/ModelHub/Repo.h"
#include "VantorAudio/Recognition/NemotronStreamingConfig.h"
#include "VantorAudio/Recognition/StreamingAsrManager.h"
#include "VantorAudio/UnifiedStreaming/UnifiedConfig.h"

#include <memory>
#include <optional>
#include <span>
#include <string_view>

namespace vantor {

/// A live recogniser with a certain chunk length, or one for whole recordings. Identified by a name that can
/// be stored:
///
///     const auto recognizer = StreamingModelVariant::of("nemotron-560ms")->createManager();
///     recognizer->loadModels();
struct StreamingModelVariant {
    enum class EngineFamily { parakeetEou, nemotron, parakeetUnified };

    std::string_view rawValue;
    std::string_view displayName;
    Repo repo;
    EngineFamily engineFamily;
    std::optional<StreamingChunkSize> eouChunkSize = {};     ///< only for `parakeetEou`
    std::optional<NemotronChunkSize> nemotronChunkSize = {}; ///< only for `nemotron`
    std::optional<UnifiedConfig> unifiedConfig = {};         ///< only for `parakeetUnified` and live sound

    static std::span<const StreamingModelVariant> allCases();
    /// Returns null for an unknown name.
    static const StreamingModelVariant* of(std::string_view rawValue);

    /// Creates a recogniser whose models aren't loaded yet.
    std::unique_ptr<StreamingAsrManager>
    createManager(const platform::MLModelConfiguration& configuration = {}) const;
};
/// Convert between a family and its name, such as "parakeet-eou". `engineFamily` returns nothing for an
/// unknown name.
std::string_view rawValue(StreamingModelVariant::EngineFamily family);
std::optional<StreamingModelVariant::EngineFamily> engineFamily(std::string_view rawValue);

} // namespace vantor
