#pragma once

#include "Platform/Models/MLModelConfiguration.h"
#include "Platform/System/Path.h"

namespace tensyl {

/// Whoever holds one model.
class MLModelLoading {
public:
    virtual ~MLModelLoading() = default;
    /// Blocks. With `prewarmMode` the model is only made ready for this machine.
    virtual void loadModel(const platform::Path& file, platform::MLComputeUnits computeUnits,
                           bool prewarmMode = false) = 0;
    virtual void unloadModel() = 0;
};

} // namespace tensyl
