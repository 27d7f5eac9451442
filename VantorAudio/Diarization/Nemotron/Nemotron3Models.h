#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Diarization/Nemotron/Nemotron3Config.h"
#include "VantorAudio/Diarization/SpeakerMemory.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// The network of the Nemotron 3 diarizer with its side files, and the arrays through which it is fed. Copies
/// share these: one chunk at a time.
class Nemotron3Models {
public:
    /// `preEncodeProjection`: 1024 rows of 512 weights, for a split graph alone. Throws Nemotron3Error
    /// `modelLoadFailed` when something doesn't fit the configuration, and ANEMemoryError.
    Nemotron3Models(const Nemotron3Config& config, platform::MLModel model,
                    std::vector<float> silenceEmbedding, std::vector<float> preEncodeProjection = {},
                    double compilationDuration = 0);
    /// From a folder that holds the model and its side files. Throws platform::MLModelError, too.
    static Nemotron3Models load(const Nemotron3Config& config, const platform::Path& directory,
                                platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
    /// Fetches what is missing, and the hub's newest weights when those that are here are older; these serve
    /// as long as the others can't be had. Throws as ModelHub does, too. `cacheDirectory` is the models root.
    static Nemotron3Models
    loadFromHuggingFace(const Nemotron3Config& config,
                        const std::optional<platform::Path>& cacheDirectory = {},
                        platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                        const ProgressHandler& progressHandler = {});

    const platform::MLModel& model() const { return model_; }
    const std::vector<float>& silenceEmbedding() const { return silenceEmbedding_; }
    const std::vector<float>& preEncodeProjection() const { return preEncodeProjection_; } ///< often empty
    double compilationDuration() const { return compilationDuration_; }                    ///< seconds

    struct Output {
        std::vector<float> predictions;        ///< for cache, queue and chunk, one right after another
        std::vector<float> highResPredictions; ///< the same in frames of 10 ms
        std::vector<float> chunkEmbeddings;
        std::int64_t chunkLength = 0; ///< valid frames of the chunk
        double inputPrepSeconds = 0, predictSeconds = 0, readbackSeconds = 0;
    };
    /// `chunk` holds `chunkLength` mel frames. Throws platform::MLModelError, and Nemotron3Error for a
    /// missing output.
    Output run(std::span<const float> chunk, std::int64_t chunkLength, const SpeakerMemory& memory);

private:
    using Features = std::map<std::string, platform::MLFeatureValue>;

    static Nemotron3Models load(const Nemotron3Config& config, const platform::Path& model,
                                const platform::Path& sideFiles, platform::MLComputeUnits computeUnits);
    void fillSeparateInputs(std::span<const float> chunk, std::int64_t chunkLength,
                            const SpeakerMemory& memory) const;
    void fillPackedInput(std::span<const float> chunkEmbeddings, std::int64_t chunkLength,
                         const SpeakerMemory& memory) const;
    std::vector<float> projected(std::span<const float> chunk) const;
    platform::MLModel::Features predict();

    Nemotron3Config config_;
    platform::MLModel model_;
    std::vector<float> silenceEmbedding_, preEncodeProjection_;
    double compilationDuration_;
    Features inputs_;
    platform::MLPredictionOptions predictionOptions_;
};

} // namespace vantor
