#include "Auralex/Models/WhisperMLModel.h"

namespace auralex {

void WhisperMLModel::loadModel(const platform::Path& file, platform::MLComputeUnits computeUnits,
                               bool prewarmMode) {
    platform::MLModelConfiguration configuration{.computeUnits = computeUnits};
    // `cpuOnly` asks for full precision.
    if (computeUnits != platform::MLComputeUnits::cpuOnly)
        configuration.minQuantizedMatrixWidth = minQuantizedMatrixWidth;
    std::optional<platform::MLModel> loaded(std::in_place, file, configuration);
    setModel(prewarmMode ? std::nullopt : std::move(loaded));
}

void WhisperMLModel::unloadModel() { setModel(std::nullopt); }

tensyl::ModelState WhisperMLModel::modelState() const {
    return model() ? tensyl::ModelState::loaded : tensyl::ModelState::unloaded;
}

} // namespace auralex
