#pragma once

#include "Platform/Models/MLModel.h"
#include "TensylCore/Runtime/Concurrency.h"
#include "TensylCore/Runtime/ModelState.h"
#include "TensylCore/Runtime/ModelUtilities.h"

#include <cstdint>
#include <optional>

namespace auralex {

/// The processors on which the neural networks should run. On this system, all networks run on the CPU.
/// `cpuOnly` only turns off the faster, less precise arithmetic.
struct ModelComputeOptions {
    platform::MLComputeUnits melCompute = platform::MLComputeUnits::cpuAndGPU;
    platform::MLComputeUnits audioEncoderCompute = platform::MLComputeUnits::cpuAndNeuralEngine;
    platform::MLComputeUnits textDecoderCompute = platform::MLComputeUnits::cpuAndNeuralEngine;

    bool operator==(const ModelComputeOptions&) const = default;
};

/// A stage of the transcription that runs one neural network. Any thread may read `model()`. The model stays
/// in memory as long as somebody holds a copy.
class WhisperMLModel : public tensyl::MLModelLoading {
public:
    /// Returns nothing until a model is loaded.
    std::optional<platform::MLModel> model() const { return model_.get(); }
    void setModel(std::optional<platform::MLModel> model) { model_.set(std::move(model)); }

    /// Loads the model and returns when it is ready. With `prewarmMode`, only tests whether this works: the
    /// stage has no model afterwards. If this throws MLModelError, the stage is unchanged.
    void loadModel(const platform::Path& file, platform::MLComputeUnits computeUnits,
                   bool prewarmMode = false) override;
    void unloadModel() override;
    tensyl::ModelState modelState() const;

    /// Matrices with at least this many rows and columns may be multiplied in 8 bits, which is faster. 0
    /// turns this off. Applies to the next model loaded, unless that uses `cpuOnly`.
    std::int64_t minQuantizedMatrixWidth = 0;

private:
    tensyl::PropertyLock<std::optional<platform::MLModel>> model_;
};

} // namespace auralex
