#include "VantorAudio/Transducer/ParakeetLanguageModels.h"

#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/AsrModelsError.h"

#include <fmt/format.h>

#include <vector>

namespace vantor {

using platform::Path;
using Config = ParakeetLanguageModelConfig;

namespace {

std::string encoderOf(const Config& config, bool useInt8Encoder) {
    return config.hasFp32Encoder && !useInt8Encoder
               ? config.fp32EncoderFileName.value_or(config.encoderFileName)
               : config.encoderFileName;
}

std::vector<std::string> modelsOf(const Config& config, const std::string& encoder) {
    std::vector<std::string> names{config.preprocessorFileName, encoder, config.decoderFileName};
    if (config.jointFileName) names.push_back(*config.jointFileName);
    return names;
}

/// The hub puts a repository's files into a folder of its own name: they would lie beside any other one.
ModelHub::Request requestFor(const Config& config, const Path& given,
                             const ProgressHandler& progressHandler) {
    const Path folder = given.has_filename() ? given : given.parent_path(),
               name = repoInfo(config.repo).folderName;
    Path root = folder;
    for (auto part = name.begin(); part != name.end(); ++part) root = root.parent_path();
    if (root / name != folder)
        throw AsrModelsError::loadingFailed(
            fmt::format("The folder of the {} models must be named {}, not {}", config.displayName,
                        name.string(), folder.string()));
    return {.repo = config.repo, .directory = root, .progressHandler = progressHandler};
}

TokenPieces loadVocabulary(const Config& config, const Path& folder) {
    const Path file = folder / config.vocabularyFileName;
    const auto content = platform::files::readIfPresent(file);
    if (!content) throw AsrModelsError::modelNotFound("vocab.json", file);
    auto pieces = parseTokenPieces(*content);
    if (!pieces)
        throw AsrModelsError::loadingFailed(
            "Failed to parse vocab.json - expected array or dictionary format");
    AppLogger(config.loggerCategory)
        .info(fmt::format("Loaded {} vocabulary with {} tokens from {}", config.displayName, pieces->size(),
                          file.string()));
    return *std::move(pieces);
}

} // namespace

platform::MLModelConfiguration ParakeetLanguageModels::defaultConfiguration() {
    return MLModelConfigurationUtils::defaultConfiguration(platform::MLComputeUnits::cpuAndNeuralEngine);
}

Path ParakeetLanguageModels::defaultCacheDirectory(const Config& config) {
    return MLModelConfigurationUtils::defaultModelsDirectory(config.repo);
}

bool ParakeetLanguageModels::modelsExist(const Config& config, const Path& folder) {
    const auto hasFiles = [&](const std::string& encoder) {
        const std::vector<std::string> models = modelsOf(config, encoder);
        ModelHub::Names names(models.begin(), models.end());
        names.insert(config.vocabularyFileName);
        return ModelHub::hasFiles(config.repo, folder, names);
    };
    return hasFiles(encoderOf(config, true)) || hasFiles(encoderOf(config, false));
}

ParakeetLanguageModels ParakeetLanguageModels::load(const Config& config, const Path& folder,
                                                    const Options& options) {
    const AppLogger logger(config.loggerCategory);
    const ModelHub::Request request = requestFor(config, folder, options.progressHandler);
    logger.info(fmt::format("Loading {} models from: {}", config.displayName, folder.string()));
    const platform::MLModelConfiguration configuration =
        options.configuration.value_or(defaultConfiguration());
    const std::string encoder = encoderOf(config, options.useInt8Encoder);
    const auto models = ModelHub::loadModels(request, modelsOf(config, encoder), configuration.computeUnits);
    const char* const label = !config.hasFp32Encoder ? "default" : options.useInt8Encoder ? "int8" : "fp32";
    logger.info(fmt::format("Loaded preprocessor, encoder ({}), decoder{}", label,
                            config.jointFileName ? ", and joint" : ""));
    ParakeetLanguageModels result{models.at(config.preprocessorFileName),
                                  models.at(encoder),
                                  models.at(config.decoderFileName),
                                  config.jointFileName ? std::optional(models.at(*config.jointFileName))
                                                       : std::nullopt,
                                  configuration,
                                  loadVocabulary(config, folder),
                                  config.blankId};
    logger.info(fmt::format("Successfully loaded {} models with {} tokens", config.displayName,
                            result.vocabulary.size()));
    return result;
}

Path ParakeetLanguageModels::download(const Config& config, const Options& options,
                                      const std::optional<Path>& given, bool downloadBothEncoders,
                                      bool force) {
    const AppLogger logger(config.loggerCategory);
    const Path folder = given.value_or(defaultCacheDirectory(config));
    ModelHub::Request request = requestFor(config, folder, options.progressHandler);
    logger.info(fmt::format("Preparing {} models at: {}", config.displayName, folder.string()));

    std::vector<std::string> models = modelsOf(config, encoderOf(config, options.useInt8Encoder));
    if (downloadBothEncoders && config.hasFp32Encoder && config.fp32EncoderFileName)
        models.push_back(encoderOf(config, !options.useInt8Encoder));
    ModelHub::Names names(models.begin(), models.end());
    names.insert(config.vocabularyFileName);
    if (!force && ModelHub::hasFiles(config.repo, folder, names)) {
        logger.info(fmt::format("{} models already present at: {}", config.displayName, folder.string()));
        return folder;
    }
    request.forceDownload = force;
    ModelHub::ensureFiles(request, names);
    request.forceDownload = false;
    ModelHub::loadModels(request, models, defaultConfiguration().computeUnits);
    logger.info(fmt::format("Successfully downloaded {} models", config.displayName));
    return folder;
}

} // namespace vantor
