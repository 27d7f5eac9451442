#include "VantorAudio/Enhancement/LocalVqeManager.h"

#include "Platform/System/Date.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <fmt/format.h>

namespace vantor {

namespace {

std::string fileOf(const LocalVqeConfig& config) {
    return ModelNames::LocalVQE::modelFile(config.variant, config.chunk);
}

platform::MLModel fetch(const LocalVqeConfig& config, const ProgressHandler& progressHandler) {
    const double begin = platform::clocks::steadySeconds();
    const std::string key = ModelNames::LocalVQE::variantKey(config.variant, config.chunk);
    const auto models =
        ModelHub::loadModels({.repo = Repo::localVqe, .variant = key, .progressHandler = progressHandler},
                             {fileOf(config)}, config.computeUnits);
    const auto model = models.find(fileOf(config));
    if (model == models.end())
        throw LocalVqeError::modelLoadingFailed(fileOf(config) + " missing after download");
    AppLogger("LocalVqeManager")
        .info(fmt::format("LocalVQE {}/{} loaded in {:.2f}s", ModelNames::LocalVQE::rawValue(config.variant),
                          ModelNames::LocalVQE::rawValue(config.chunk),
                          platform::clocks::steadySeconds() - begin));
    return model->second;
}

platform::MLModel open(const LocalVqeConfig& config, const platform::Path& folder) {
    const platform::Path file = folder / fileOf(config);
    try {
        return platform::MLModel(file, MLModelConfigurationUtils::defaultConfiguration(config.computeUnits));
    } catch (const platform::Error& error) {
        throw LocalVqeError::modelLoadingFailed(file.string() + ": " + error.what());
    }
}

} // namespace

LocalVqeManager::LocalVqeManager(const LocalVqeConfig& config, const ProgressHandler& progressHandler)
    : LocalVqeManager(config, fetch(config, progressHandler)) {}

LocalVqeManager::LocalVqeManager(const LocalVqeConfig& config, const platform::Path& modelDirectory)
    : LocalVqeManager(config, open(config, modelDirectory)) {}

LocalVqeManager::LocalVqeManager(const LocalVqeConfig& config, platform::MLModel model)
    : config_(config), model_(std::move(model)) {}

std::vector<float> LocalVqeManager::process(std::span<const float> mic,
                                            std::span<const float> reference) const {
    const auto stream = makeStream();
    std::vector<float> clean = stream->enhance(mic, reference);
    const std::vector<float> rest = stream->flush();
    clean.insert(clean.end(), rest.begin(), rest.end());
    return clean;
}

std::vector<float> LocalVqeManager::process(std::span<const float> mic) const {
    return process(mic, std::vector<float>(mic.size()));
}

std::vector<float> LocalVqeManager::process(const platform::Path& micFile,
                                            const std::optional<platform::Path>& referenceFile) const {
    const AudioConverter converter;
    const std::vector<float> mic = converter.resampleAudioFile(micFile);
    std::vector<float> reference;
    if (referenceFile) reference = converter.resampleAudioFile(*referenceFile);
    reference.resize(mic.size());
    return process(mic, reference);
}

std::unique_ptr<LocalVqeStream> LocalVqeManager::makeStream() const {
    return std::make_unique<LocalVqeStream>(model_, samplesPerCall(config_.chunk));
}

} // namespace vantor
