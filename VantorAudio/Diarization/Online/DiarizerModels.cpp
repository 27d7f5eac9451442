#include "VantorAudio/Diarization/Online/DiarizerModels.h"

#include "Platform/System/Date.h"
#include "Platform/System/Environment.h"
#include "VantorAudio/Diarization/Online/DiarizerConfig.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <filesystem>

namespace vantor {

using platform::MLModel;
using platform::Path;
using platform::clocks::steadySeconds;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("DiarizerModels");
    return instance;
}

/// Returns the parent folder, the same one for "a/b", "a/b/" and "./a/b".
Path parentFolder(const Path& directory) {
    const Path withSlash = (std::filesystem::absolute(directory) / "").lexically_normal();
    const Path withoutSlash = withSlash.parent_path();
    return withoutSlash.parent_path();
}

} // namespace

Path DiarizerModels::defaultModelsDirectory() {
    return MLModelConfigurationUtils::defaultModelsDirectory(Repo::diarizer);
}

platform::MLModelConfiguration DiarizerModels::defaultConfiguration() {
    using enum platform::MLComputeUnits;
    platform::MLModelConfiguration configuration;
    configuration.allowLowPrecisionAccumulationOnGPU = true;
    const bool isAutomatedBuild = platform::environment::get("CI").has_value(); // may lack a GPU
    configuration.computeUnits = isAutomatedBuild ? cpuAndNeuralEngine : all;
    return configuration;
}

DiarizerModels DiarizerModels::load(const std::optional<Path>& directory,
                                    const platform::MLModelConfiguration& configuration,
                                    const ProgressHandler& progressHandler) {
    namespace names = ModelNames::Diarizer;
    logger().info("Checking for diarizer models...");
    const double start = steadySeconds();
    // ModelHub itself appends the folder's name, "speaker-diarization".
    const Path modelsRoot = parentFolder(directory ? *directory : defaultModelsDirectory());
    const auto models = ModelHub::loadModels(
        {.repo = Repo::diarizer, .directory = modelsRoot, .progressHandler = progressHandler},
        {names::segmentationFile, names::embeddingFile}, configuration.computeUnits);
    const auto segmentation = models.find(names::segmentationFile),
               embedding = models.find(names::embeddingFile);
    if (segmentation == models.end() || embedding == models.end())
        throw DiarizerError(DiarizerError::Case::modelDownloadFailed);
    return {segmentation->second, embedding->second, steadySeconds() - start};
}

DiarizerModels DiarizerModels::loadLocal(const Path& segmentationModel, const Path& embeddingModel,
                                         const platform::MLModelConfiguration& configuration) {
    logger().info("Loading predownloaded models");
    const double start = steadySeconds();
    DiarizerModels models{MLModel(segmentationModel, configuration), MLModel(embeddingModel, configuration)};
    models.compilationDuration = steadySeconds() - start;
    return models;
}

} // namespace vantor
