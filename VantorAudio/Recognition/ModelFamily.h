#pragma once

#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <string>

namespace vantor {

/// A set of models and other files with a repository of its own. A model counts as present even if its
/// "coremldata.bin" is missing, because it loads without that file.
struct ModelFamily {
    std::string name;           ///< name for messages, for example "FSMN-VAD"
    std::string loggerCategory; ///< for example "FsmnVadModels"
    Repo repo;
    ModelHub::Names requiredFiles;
    /// Selects one of the repository's sets of files; see ModelNames.
    std::optional<std::string> variant = {};
    std::string detail = {}; ///< follows the name in the log of a download, for example " (int8)"

    /// Downloads what is missing, or everything with `force`, and returns the folder. Throws like ModelHub.
    platform::Path download(bool force = false, const ProgressHandler& progressHandler = {}) const;
    bool modelsExist(const platform::Path& folder) const;
    /// Downloads what is missing and calls `load` with the folder. If `load` fails, it may be called again
    /// with repaired files or those of another release; see ModelHub::loadWithRecovery.
    template<class Load>
    auto loadWithRecovery(const ProgressHandler& progressHandler, const Load& load) const {
        const ModelHub::Request request{.repo = repo, .variant = variant, .progressHandler = progressHandler};
        return ModelHub::loadWithRecovery(request, requiredFiles, load);
    }

    /// Calls `download`, which logs whether the models were here already, and then `loadWithRecovery`.
    template<class Load>
    auto downloadAndLoad(const ProgressHandler& progressHandler, const Load& load) const {
        download(/*force=*/false, progressHandler);
        return loadWithRecovery(progressHandler, load);
    }

    /// Loads the ".mlmodelc" of that name from the folder or, if missing, the ".mlpackage". `modelName` may
    /// have either extension. Throws MLModelError, and ASRError `processingFailed` if there is neither.
    platform::MLModel loadModel(const platform::Path& folder, const std::string& modelName,
                                platform::MLComputeUnits computeUnits) const;
    /// Loads "vocab.json" from the folder, in either form that `parseTokenPieces` reads. Throws ASRError
    /// `processingFailed` and platform::FileError.
    static TokenPieces loadVocabulary(const platform::Path& folder);
};

} // namespace vantor
