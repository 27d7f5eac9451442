#pragma once

#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <string>

namespace vantor {

/// A set of compiled models and other files with its own repository, and what all such sets have in common.
/// These models load without a "coremldata.bin", so they count as present if no file is incomplete.
struct ModelFamily {
    std::string name;           ///< in messages: "FSMN-VAD"
    std::string loggerCategory; ///< of its models: "FsmnVadModels"
    Repo repo;
    ModelHub::Names requiredFiles;
    std::optional<std::string> variant = {};
    std::string detail = {}; ///< follows the name in the log of a download: " (int8)"

    /// Downloads what is missing, or everything with `force`, and returns the folder. Throws like ModelHub.
    platform::Path download(bool force = false, const ProgressHandler& progressHandler = {}) const;
    bool modelsExist(const platform::Path& folder) const;
    /// Downloads what is missing and calls `load` with the folder. If that fails, retries with other files;
    /// see ModelHub.
    template<class Load>
    auto loadWithRecovery(const ProgressHandler& progressHandler, const Load& load) const {
        const ModelHub::Request request{.repo = repo, .variant = variant, .progressHandler = progressHandler};
        return ModelHub::loadWithRecovery(request, requiredFiles, load);
    }

    /// The same after `download`, which logs what it does.
    template<class Load>
    auto downloadAndLoad(const ProgressHandler& progressHandler, const Load& load) const {
        download(false, progressHandler);
        return loadWithRecovery(progressHandler, load);
    }

    /// Loads "<name>.mlmodelc" from the folder or, if missing, "<name>.mlpackage". `modelName` may have
    /// either extension. Throws MLModelError, and ASRError `processingFailed` if there is neither.
    platform::MLModel loadModel(const platform::Path& folder, const std::string& modelName,
                                platform::MLComputeUnits computeUnits) const;
    /// Loads "vocab.json" from the folder, in either form. Throws ASRError `processingFailed` and
    /// platform::FileError.
    static TokenPieces loadVocabulary(const platform::Path& folder);
};

} // namespace vantor
