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
    /// Downloads the configured variant of the model if necessary. `cacheDirectory` is the folder of all
    /// models, by default VantorAudio's own. Also throws what ModelHub throws.
    static SortformerModels loadFromHuggingFace(const SortformerConfig& config,
                                                const std::optional<platform::Path>& cacheDirectory = {},
                                                std::optional<platform::MLComputeUnits> computeUnits = {},
                                                const ProgressHandler& progressHandler = {});

    /// Returns the units that the functions above use by default: all, or only the CPU for a large fp16 model
    /// on a computer with less than 8 GB of memory.
    static platform::MLComputeUnits recommendedComputeUnits(const SortformerConfig& config);
    /// Returns a configuration for callers that open the model themselves: for all processors, but not for
    /// the GPU in automated builds, whose machines may lack one. The environment variable CI marks such
    /// builds.
    static platform::MLModelConfiguration defaultConfiguration();

    /// The lengths that the model was built for, in encoder frames.
    struct EmbeddedConfig {
        std::int64_t chunkLen = 0, chunkLeftContext = 0, chunkRightContext = 0, fifoLen = 0, spkcacheLen = 0;
        bool operator==(const EmbeddedConfig&) const = default;
    };
    /// Returns nothing if the model doesn't state these lengths.
    std::optional<EmbeddedConfig> embeddedConfig() const;
    const platform::MLModel& mainModel() const { return mainModel_; }
    double compilationDuration() const { return compilationDuration_; } ///< seconds

    struct MainModelOutput {
        std::vector<float> predictions;     ///< probabilities for cache, queue and chunk, one after the other
        std::vector<float> chunkEmbeddings; ///< the encoder's output for the chunk's valid frames
    };
    /// Runs the network on a chunk of `chunkLength` mel frames. Throws platform::MLModelError, and
    /// SortformerError if an output is missing or too short.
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
