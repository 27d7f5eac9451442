#include "VantorAudio/Recognition/ModelFamily.h"

#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/ASRError.h"

namespace vantor {

platform::Path ModelFamily::download(bool force, const ProgressHandler& progressHandler) const {
    const ModelHub::Request request{
        .repo = repo, .variant = variant, .progressHandler = progressHandler, .forceDownload = force};
    const AppLogger logger(loggerCategory);
    if (const auto present = ModelHub::findFiles(request, requiredFiles); present && !force) {
        logger.info(name + " models already present at: " + present->string());
        return *present;
    }
    logger.info("Downloading " + name + " models" + detail + " from HuggingFace...");
    const platform::Path folder = ModelHub::ensureFiles(request, requiredFiles);
    logger.info("Successfully downloaded " + name + " models");
    return folder;
}

bool ModelFamily::modelsExist(const platform::Path& folder) const {
    return ModelHub::hasFiles(repo, folder, requiredFiles);
}

platform::MLModel ModelFamily::loadModel(const platform::Path& folder, const std::string& modelName,
                                         platform::MLComputeUnits computeUnits) const {
    if (const auto file = platform::MLModel::find(folder / modelName))
        return platform::MLModel(*file, MLModelConfigurationUtils::defaultConfiguration(computeUnits));
    throw ASRError::processingFailed(name + " model not found: " + platform::Path(modelName).stem().string());
}

TokenPieces ModelFamily::loadVocabulary(const platform::Path& folder) {
    if (auto pieces = parseTokenPieces(platform::files::read(folder / "vocab.json")))
        return *std::move(pieces);
    throw ASRError::processingFailed("Failed to parse vocab.json (expected array or dict)");
}

} // namespace vantor
