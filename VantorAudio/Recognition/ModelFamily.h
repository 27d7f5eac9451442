#pragma once

#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <string>

namespace vantor {

/// A set of compiled models with side files in a repository of its own, and what all such families do alike.
/// They load without the extra file that other models have, so they count as there when nothing in them is
/// unfinished.
struct ModelFamily {
    std::string name;           ///< in messages: "FSMN-VAD"
    std::string loggerCategory; ///< of its models: "FsmnVadModels"
    Repo repo;
    ModelHub::Names requiredFiles;
    std::optional<std::string> variant = {};
    std::string detail = {}; ///< behind the name, when it is fetched: " (int8)"

    /// Fetches what is missing, or everything with `force`, and returns the folder. Throws as ModelHub does.
    platform::Path download(bool force = false, const ProgressHandler& progressHandler = {}) const;
    bool modelsExist(const platform::Path& folder) const;
    /// Fetches what is missing and calls `load` with the folder; again with other files when it fails, see
    /// ModelHub.
    template<class Load>
    auto loadWithRecovery(const ProgressHandler& progressHandler, const Load& load) const {
        const ModelHub::Request request{.repo = repo, .variant = variant, .progressHandler = progressHandler};
        return ModelHub::loadWithRecovery(request, requiredFiles, load);
    }

    /// The same after `download`, which tells in the log what it does.
    template<class Load>
    auto downloadAndLoad(const ProgressHandler& progressHandler, const Load& load) const {
        download(false, progressHandler);
        return loadWithRecovery(progressHandler, load);
    }

    /// "<name>.mlmodelc" in the folder, else "<name>.mlpackage"; `modelName` may have either ending. Throws
    /// ASRError `processingFailed` when there is neither, and MLModelError.
    platform::MLModel loadModel(const platform::Path& folder, const std::string& modelName,
                                platform::MLComputeUnits computeUnits) const;
    /// "vocab.json" in the folder, in either form. Throws ASRError `processingFailed` and
    /// platform::FileError.
    static TokenPieces loadVocabulary(const platform::Path& folder);
};

} // namespace vantor
