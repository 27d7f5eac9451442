#pragma once

#include "Platform/Models/MLModel.h"
#include "TensylCore/Runtime/Concurrency.h"
#include "TensylCore/Runtime/ModelState.h"
#include "TensylCore/Runtime/ModelUtilities.h"

#include <cstdint>
#include <optional>

namespace auralex {

/// Where each network should run. All run on the processor here; `cpuOnly` keeps one in single precision.
struct ModelComputeOptions {
    platform::MLComputeUnits melCompute = platform::MLComputeUnits::cpuAndGPU;
    platform::MLComputeUnits audioEncoderCompute = platform::MLComputeUnits::cpuAndNeuralEngine;
    platform::MLComputeUnits textDecoderCompute = platform::MLComputeUnits::cpuAndNeuralEngine;

    bool operator==(const ModelComputeOptions&) const = default;
};

/// A stage that stands on one network. Any thread may ask for the model; it stays alive while held.
class WhisperMLModel : public tensyl::MLModelLoading {
public:
    /// Nothing until loaded.
    std::optional<platform::MLModel> model() const { return model_.get(); }
    void setModel(std::optional<platform::MLModel> model) { model_.set(std::move(model)); }

    /// Blocks; throws MLModelError and then leaves the stage as it was. In prewarm mode the model is only
    /// made ready for this machine: the stage ends without one.
    void loadModel(const platform::Path& file, platform::MLComputeUnits computeUnits,
                   bool prewarmMode = false) override;
    void unloadModel() override;
    tensyl::ModelState modelState() const;

    /// That of `MLModelConfiguration`, for the next time a model is loaded for other units than `cpuOnly`.
    std::int64_t eightBitWidth = 0;

private:
    tensyl::PropertyLock<std::optional<platform::MLModel>> model_;
};

} // namespace auralex
