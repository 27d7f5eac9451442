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

/// The network of the Nemotron 3 diarizer, with its side files and input arrays. Copies share the arrays, so
/// only one of them may run at a time.
class Nemotron3Models {
public:
    /// `preEncodeProjection` is a matrix of 1024 rows with 512 weights each. It is needed only with the
    /// configuration's `splitGraph`. Throws ANEMemoryError, and Nemotron3Error `modelLoadFailed` if something
    /// doesn't fit the configuration.
    Nemotron3Models(const Nemotron3Config& config, platform::MLModel model,
                    std::vector<float> silenceEmbedding, std::vector<float> preEncodeProjection = {},
                    double compilationDuration = 0);
    /// Loads the model and its side files from one folder. Also throws platform::MLModelError.
    static Nemotron3Models load(const Nemotron3Config& config, const platform::Path& directory,
                                platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
    /// Downloads missing files, and the newest weights if the local ones are older than this program expects.
    /// If the download of newer weights fails, uses the local ones. `cacheDirectory` is the folder of all
    /// models, by default the toolkit's own. Also throws what ModelHub throws.
    static Nemotron3Models
    loadFromHuggingFace(const Nemotron3Config& config,
                        const std::optional<platform::Path>& cacheDirectory = {},
                        platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                        const ProgressHandler& progressHandler = {});

    const platform::MLModel& model() const { return model_; }
    const std::vector<float>& silenceEmbedding() const { return silenceEmbedding_; }
    /// Empty unless the configuration has `splitGraph` set.
    const std::vector<float>& preEncodeProjection() const { return preEncodeProjection_; }
    double compilationDuration() const { return compilationDuration_; } ///< seconds

    struct Output {
        std::vector<float> predictions; ///< probabilities for cache, queue and chunk, one after the other
        std::vector<float> highResPredictions; ///< the same probabilities in frames of 10 ms
        std::vector<float> chunkEmbeddings;
        std::int64_t chunkLength = 0; ///< valid frames of the chunk
        double inputPrepSeconds = 0, predictSeconds = 0, readbackSeconds = 0;
    };
    /// Runs the network on a chunk of `chunkLength` mel frames. Throws platform::MLModelError, and
    /// Nemotron3Error if the chunk has the wrong size or an output is missing.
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
