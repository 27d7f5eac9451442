#include "Auralex/Models/WhisperMLModel.h"

namespace auralex {

void WhisperMLModel::loadModel(const platform::Path& file, platform::MLComputeUnits computeUnits,
                               bool prewarmMode) {
    platform::MLModelConfiguration configuration{.computeUnits = computeUnits};
    // `cpuOnly` asks for full precision, so nothing is computed in 8 bits.
    if (computeUnits != platform::MLComputeUnits::cpuOnly)
        configuration.minQuantizedMatrixWidth = minQuantizedMatrixWidth;
    platform::MLModel loaded(file, configuration); // throws if the file is unusable
    if (prewarmMode)
        setModel(std::nullopt); // prewarming only tests whether the file can be loaded
    else
        setModel(std::move(loaded));
}

void WhisperMLModel::unloadModel() { setModel(std::nullopt); }

tensyl::ModelState WhisperMLModel::modelState() const {
    return model() ? tensyl::ModelState::loaded : tensyl::ModelState::unloaded;
}

} // namespace auralex
