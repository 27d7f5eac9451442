#pragma once

#include "Platform/Models/MLModelConfiguration.h"
#include "Platform/System/Path.h"
#include "TensylCore/Models/ModelState.h"
#include "TensylCore/Runtime/Concurrency.h"

#include <memory>

namespace platform {
class MLModel;
}

namespace auralex {

/// Where each network should run. On this platform only carried.
struct ModelComputeOptions {
    platform::MLComputeUnits melCompute = platform::MLComputeUnits::cpuAndGPU;
    platform::MLComputeUnits audioEncoderCompute = platform::MLComputeUnits::cpuAndNeuralEngine;
    platform::MLComputeUnits textDecoderCompute = platform::MLComputeUnits::cpuAndNeuralEngine;

    bool operator==(const ModelComputeOptions&) const = default;
};

/// A stage that stands on one network. Any thread may ask for the model; it stays alive while held.
class WhisperMLModel {
public:
    virtual ~WhisperMLModel() = default;

    /// Null until loaded.
    std::shared_ptr<const platform::MLModel> model() const { return model_.get(); }
    void setModel(std::shared_ptr<const platform::MLModel> model) { model_.set(std::move(model)); }

    /// Blocks; throws MLModelError and then leaves the stage as it was. In prewarm mode the model is only
    /// made ready for this machine: the stage ends without one.
    virtual void loadModel(const platform::Path& path, platform::MLComputeUnits computeUnits,
                           bool prewarmMode = false);
    virtual void unloadModel();
    tensyl::ModelState modelState() const;

private:
    tensyl::PropertyLock<std::shared_ptr<const platform::MLModel>> model_;
};

} // namespace auralex
