#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Diarization/Sortformer/SortformerStateUpdater.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// The network of the streaming Sortformer diarizer, and its input arrays. Copies share the arrays, so only
/// one of them may run at a time.
class SortformerModels {
public:
    /// Throws ANEMemoryError, and SortformerError `modelLoadFailed` for the wrong kind of model.
    SortformerModels(const SortformerConfig& config, platform::MLModel mainModel,
                     double compilationDuration = 0);
    /// Loads a compiled model or a package. Also throws platform::MLModelError.
    static SortformerModels load(const SortformerConfig& config, const platform::Path& mainModelPath,
                                 std::optional<platform::MLComputeUnits> computeUnits = {});
    /// Downloads the model for the configuration's variant if necessary. `cacheDirectory` is the models root.
    /// Also throws what ModelHub throws.
    static SortformerModels loadFromHuggingFace(const SortformerConfig& config,
                                                const std::optional<platform::Path>& cacheDirectory = {},
                                                std::optional<platform::MLComputeUnits> computeUnits = {},
                                                const ProgressHandler& progressHandler = {});

    static platform::MLComputeUnits recommendedComputeUnits(const SortformerConfig& config);
    static platform::MLModelConfiguration defaultConfiguration();

    /// The lengths that the model was built for.
    struct EmbeddedConfig {
        std::int64_t chunkLen = 0, chunkLeftContext = 0, chunkRightContext = 0, fifoLen = 0, spkcacheLen = 0;
        bool operator==(const EmbeddedConfig&) const = default;
    };
    /// Empty if the model doesn't state them.
    std::optional<EmbeddedConfig> embeddedConfig() const;
    const platform::MLModel& mainModel() const { return mainModel_; }
    double compilationDuration() const { return compilationDuration_; } ///< seconds

    struct MainModelOutput {
        std::vector<float> predictions;     ///< for cache, queue and chunk, without gaps
        std::vector<float> chunkEmbeddings; ///< of the valid frames
    };
    /// `chunk` holds mel frames. Throws platform::MLModelError, and SortformerError for a missing output.
    MainModelOutput runMainModel(std::span<const float> chunk, std::int64_t chunkLength,
                                 const SpeakerMemory& memory) const;

private:
    platform::MLModel mainModel_;
    double compilationDuration_;
    std::int64_t preEncoderDims_;
    platform::MLMultiArray chunkArray_, chunkLengthArray_, fifoArray_, fifoLengthArray_, spkcacheArray_,
        spkcacheLengthArray_;
};

} // namespace vantor
