#pragma once

#include "Platform/Models/MLModel.h"
#include "TensylCore/Runtime/Concurrency.h"
#include "TensylCore/Runtime/ModelState.h"
#include "TensylCore/Runtime/ModelUtilities.h"

#include <cstdint>
#include <optional>

namespace auralex {

/// Where each network should run. Here, all run on the processor; `cpuOnly` forces single precision.
struct ModelComputeOptions {
    platform::MLComputeUnits melCompute = platform::MLComputeUnits::cpuAndGPU;
    platform::MLComputeUnits audioEncoderCompute = platform::MLComputeUnits::cpuAndNeuralEngine;
    platform::MLComputeUnits textDecoderCompute = platform::MLComputeUnits::cpuAndNeuralEngine;

    bool operator==(const ModelComputeOptions&) const = default;
};

/// A stage based on one network. Its model can be read from any thread and stays alive while it is held.
class WhisperMLModel : public tensyl::MLModelLoading {
public:
    /// Returns nothing until a model is loaded.
    std::optional<platform::MLModel> model() const { return model_.get(); }
    void setModel(std::optional<platform::MLModel> model) { model_.set(std::move(model)); }

    /// Blocks. If it throws MLModelError, the stage is unchanged. In prewarm mode, the model is only prepared
    /// for this machine, and the stage ends up without one.
    void loadModel(const platform::Path& file, platform::MLComputeUnits computeUnits,
                   bool prewarmMode = false) override;
    void unloadModel() override;
    tensyl::ModelState modelState() const;

    /// `MLModelConfiguration::minEightBitWidth` for the next model loaded, unless its units are `cpuOnly`.
    std::int64_t minEightBitWidth = 0;

private:
    tensyl::PropertyLock<std::optional<platform::MLModel>> model_;
};

} // namespace auralex
