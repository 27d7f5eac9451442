#include "VantorAudio/Recognition/ModelFamily.h"

#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/ASRError.h"

namespace vantor {

platform::Path ModelFamily::download(bool force, const ProgressHandler& progressHandler) const {
    const ModelHub::Request request{
        .repo = repo, .variant = variant, .progressHandler = progressHandler, .forceDownload = force};
    const AppLogger logger(name);
    const platform::Path folder = ModelHub::repositoryFolder(repo, request.directory);
    if (!force && modelsExist(folder)) {
        logger.info(name + " models already present at: " + folder.string());
        return folder;
    }
    logger.info("Downloading " + name + " models" + detail + " from the hub...");
    return ModelHub::ensureFiles(request, requiredFiles);
}

bool ModelFamily::modelsExist(const platform::Path& folder) const {
    return ModelHub::hasFiles(repo, folder, requiredFiles);
}

platform::MLModel ModelFamily::loadModel(const platform::Path& folder, const std::string& modelName,
                                         platform::MLComputeUnits computeUnits) const {
    for (const char* ending : {".mlmodelc", ".mlpackage"})
        if (const platform::Path file = folder / (modelName + ending); platform::files::exists(file))
            return platform::MLModel(file, MLModelConfigurationUtils::defaultConfiguration(computeUnits));
    throw ASRError::processingFailed(name + " model not found: " + modelName);
}

} // namespace vantor
