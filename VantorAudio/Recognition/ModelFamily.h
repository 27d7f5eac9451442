#pragma once

#include "VantorAudio/ModelHub/ModelHub.h"

#include <string>

namespace vantor {

/// A set of compiled models with side files in a repository of its own, and what all such families do alike.
/// They load without the extra file that other models have, so they count as there when nothing in them is
/// unfinished.
struct ModelFamily {
    std::string name; ///< in messages: "FSMN-VAD"
    Repo repo;
    ModelHub::Names requiredFiles;
    std::optional<std::string> variant = {};
    std::string detail = {}; ///< behind the name, when it is fetched: " (int8)"

    /// Fetches what is missing, or everything with `force`, and returns the folder. Throws as ModelHub does.
    platform::Path download(bool force = false, const ProgressHandler& progressHandler = {}) const;
    bool modelsExist(const platform::Path& folder) const;
    /// "<name>.mlmodelc" in the folder, else "<name>.mlpackage". Throws ASRError `processingFailed` when
    /// there is neither, and MLModelError.
    platform::MLModel loadModel(const platform::Path& folder, const std::string& modelName,
                                platform::MLComputeUnits computeUnits) const;
};

} // namespace vantor
