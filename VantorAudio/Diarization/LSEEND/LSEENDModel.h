#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Error.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace platform {
class Json;
}

namespace vantor {

class LSEENDError : public platform::Error {
public:
    enum class Case {
        initializationFailed, ///< the model can't be used
        inferenceFailed,
        invalidInputSize,
        notInitialized, ///< there is no model
    };
    LSEENDError(Case why, const std::string& text) : Error(text), kind(why) {}
    Case kind;
};

/// The sizes of a model's input, output and state. The model turns feature frames (log-mel spectra of the
/// audio) into output frames, which hold one probability per speaker.
struct LSEENDMetadata {
    std::int64_t chunkSize = 0;     ///< output frames per chunk
    float frameDurationSeconds = 0; ///< duration of an output frame
    std::int64_t maxSpeakers = 0;   ///< speakers in the output
    std::int64_t sampleRate = 0;
    std::int64_t maxNspks = 0;       ///< speakers in the decoder's state; may differ from `maxSpeakers`
    std::int64_t hopLength = 0;      ///< samples from one feature frame to the next
    std::int64_t winLength = 0;      ///< samples that a feature frame covers
    std::int64_t nMels = 0;          ///< values per feature frame
    std::int64_t contextSize = 0;    ///< feature frames on each side of an output frame's middle
    std::int64_t subsampling = 0;    ///< feature frames per output frame
    std::int64_t convDelay = 0;      ///< the model's delay in output frames
    std::int64_t nUnits = 0;         ///< width of the network's layers
    std::int64_t nHeads = 0;         ///< attention heads per layer
    std::int64_t encNLayers = 0;     ///< layers of the encoder
    std::int64_t decNLayers = 0;     ///< layers of the decoder
    std::int64_t convKernelSize = 0; ///< length of the encoder's convolutions

    /// Returns the number of feature frames that the model takes per chunk, including those of its context.
    std::int64_t melFrames() const { return (chunkSize - 1) * subsampling + 2 * contextSize + 1; }
    std::int64_t nFFT() const; ///< `winLength`, rounded up to a power of two
    std::int64_t headDim() const { return nUnits / nHeads; }
    std::int64_t samplesPerChunk() const { return hopLength * subsampling * chunkSize; }

    /// Accepts keys written "chunk_size" or "chunkSize". Throws platform::JsonError if a field is missing,
    /// and LSEENDError `initializationFailed` for invalid sizes.
    static LSEENDMetadata fromJson(const platform::Json& json);
    platform::Json toJson() const;
};

/// The network's memory of a stream. Copies are expensive, so they must be made explicitly with `copy`.
class LSEENDState {
public:
    /// The names of the network's inputs; the matching outputs end in "_new".
    static constexpr std::array names{"enc_kv",     "enc_scale", "enc_conv_cache",
                                      "cnn_window", "dec_kv",    "dec_scale"};

    /// The state at the beginning of a stream. Throws ANEMemoryError.
    explicit LSEENDState(const LSEENDMetadata& metadata);
    LSEENDState(LSEENDState&&) = default;
    LSEENDState& operator=(LSEENDState&&) = default;

    LSEENDState copy() const;
    void copyTo(LSEENDState& other) const; ///< `other` must have the same sizes
    void reset();
    const platform::MLMultiArray& array(std::size_t index) const { return arrays_[index]; }

private:
    LSEENDState() = default;
    std::vector<platform::MLMultiArray> arrays_;
};

/// One chunk for the network, the state of its stream, and the array for the network's output. A prediction
/// writes its results directly into this object.
class LSEENDInput : public platform::MLFeatureProvider {
public:
    explicit LSEENDInput(const LSEENDMetadata& metadata);

    std::int64_t warmupFrames = 0; ///< frames to drop from the beginning of the output

    const LSEENDState& state() const { return state_; }
    void setState(LSEENDState state);
    void resetState() { state_.reset(); }
    /// Sets the chunk. Because of the network's delay, the first output frames of a stream are meaningless.
    /// The mask has a 0 for each of these, and a 1 for any other. `warmup` sets `warmupFrames`, by default to
    /// the number of zeros. If a size is wrong, throws LSEENDError `invalidInputSize` and changes nothing.
    void loadInputs(std::span<const float> melFeatures, std::span<const float> decoderMask,
                    std::optional<std::int64_t> warmup = {});

    const platform::MLMultiArray& melFeatures() const { return melFeatures_; }
    const platform::MLMultiArray& decoderMask() const { return decoderMask_; }
    const platform::MLMultiArray& outputProbs() const { return outputProbs_; }
    const platform::MLPredictionOptions& predictionOptions() const { return options_; }

    std::set<std::string> featureNames() const override;
    std::optional<platform::MLFeatureValue> featureValue(const std::string& name) const override;

private:
    void letModelUpdateState(); ///< makes the model write its new state over the old one

    LSEENDState state_;
    platform::MLMultiArray melFeatures_, decoderMask_, outputProbs_;
    platform::MLPredictionOptions options_;
};

/// An LS-EEND network. Thread-safe, as long as each thread has its own input.
class LSEENDModel {
public:
    /// Throws platform::MLModelError, platform::JsonError, and LSEENDError `initializationFailed` for the
    /// wrong kind of model.
    explicit LSEENDModel(platform::MLModel model);
    explicit LSEENDModel(const platform::Path& model,
                         platform::MLComputeUnits computeUnits = platform::MLComputeUnits::cpuOnly);
    /// Downloads the model if necessary. `cacheDirectory` is the folder of all models, by default
    /// VantorAudio's own. Also throws what ModelHub throws.
    static std::shared_ptr<const LSEENDModel>
    load(ModelNames::LSEEND::Variant variant = ModelNames::LSEEND::defaultVariant,
         ModelNames::LSEEND::StepSize stepSize = ModelNames::LSEEND::defaultStep,
         const std::optional<platform::Path>& cacheDirectory = {},
         platform::MLComputeUnits computeUnits = platform::MLComputeUnits::cpuOnly,
         const ProgressHandler& progressHandler = {});

    const LSEENDMetadata& metadata() const { return metadata_; }
    /// Returns one probability per speaker, frame by frame. Leaves out the input's `warmupFrames`. Throws
    /// platform::MLModelError, and LSEENDError `inferenceFailed` if an output is missing.
    std::vector<float> predict(const LSEENDInput& input) const;

private:
    platform::MLModel model_;
    LSEENDMetadata metadata_;
};

} // namespace vantor
