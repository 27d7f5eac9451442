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

/// The network of the Nemotron 3 diarizer with its input arrays. Two small files accompany the model: the
/// embedding of silence and, for a model without the network's first stage (Nemotron3Config::splitGraph), the
/// weights of this stage. Copies share the arrays, so only one of them may run at a time.
class Nemotron3Models {
public:
    /// `preEncodeProjection` holds the first stage's weights (1024 rows of 512) if the model lacks it. Throws
    /// ANEMemoryError, and Nemotron3Error `modelLoadFailed` if something doesn't fit the configuration.
    Nemotron3Models(const Nemotron3Config& config, platform::MLModel model,
                    std::vector<float> silenceEmbedding, std::vector<float> preEncodeProjection = {},
                    double compilationDuration = 0);
    /// Loads the model and the other files from one folder. Also throws platform::MLModelError.
    static Nemotron3Models load(const Nemotron3Config& config, const platform::Path& directory,
                                platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
    /// Downloads missing files, and the newest weights if the local ones are older than this program expects.
    /// If the download of newer weights fails, uses the local ones. `cacheDirectory` is the folder of all
    /// models, by default VantorAudio's own. Also throws what ModelHub throws.
    static Nemotron3Models
    loadFromHuggingFace(const Nemotron3Config& config,
                        const std::optional<platform::Path>& cacheDirectory = {},
                        platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                        const ProgressHandler& progressHandler = {});

    const platform::MLModel& model() const { return model_; }
    const std::vector<float>& silenceEmbedding() const { return silenceEmbedding_; }
    /// Returns the weights of the network's first stage; empty if the model contains this stage.
    const std::vector<float>& preEncodeProjection() const { return preEncodeProjection_; }
    double compilationDuration() const { return compilationDuration_; } ///< seconds

    struct Output {
        /// The speakers' probabilities for the memory's cache and queue, then for the chunk.
        std::vector<float> predictions;
        std::vector<float> highResPredictions; ///< the same probabilities in frames of 10 ms
        std::vector<float> chunkEmbeddings;    ///< the encoder's output for the chunk
        std::int64_t chunkLength = 0;          ///< valid encoder frames of the chunk
        double inputPrepSeconds = 0, predictSeconds = 0, readbackSeconds = 0;
    };
    /// Runs the network on a chunk of `melFrames` mel frames. Throws platform::MLModelError, and
    /// Nemotron3Error for a wrong chunk size or a missing output.
    Output run(std::span<const float> chunk, std::int64_t melFrames, const SpeakerMemory& memory);

private:
    using Features = std::map<std::string, platform::MLFeatureValue>;

    /// Loads the model, and from `folder` the small files that accompany it.
    static Nemotron3Models load(const Nemotron3Config& config, const platform::Path& model,
                                const platform::Path& folder, platform::MLComputeUnits computeUnits);
    /// Fills the inputs of a model with all stages: the memory's cache, its queue, and the chunk as mel
    /// frames.
    void fillInputsOfWholeNetwork(std::span<const float> chunk, std::int64_t melFrames,
                                  const SpeakerMemory& memory) const;
    /// Fills the inputs of a model without the first stage: one array with all encoder frames of cache, queue
    /// and chunk, and two masks of the valid frames, one for the network's attention and one for its output.
    void fillInputsOfSplitNetwork(std::span<const float> chunkEmbeddings, std::int64_t encoderFrames,
                                  const SpeakerMemory& memory) const;
    std::vector<float> runFirstStage(std::span<const float> chunk) const;
    platform::MLModel::Features predict();

    Nemotron3Config config_;
    platform::MLModel model_;
    std::vector<float> silenceEmbedding_, preEncodeProjection_;
    double compilationDuration_;
    Features inputs_;
    platform::MLPredictionOptions predictionOptions_;
};

} // namespace vantor
