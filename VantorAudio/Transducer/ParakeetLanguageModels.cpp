#include "VantorAudio/Transducer/ParakeetLanguageModels.h"

#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/AsrModelsError.h"

#include <fmt/format.h>

#include <vector>

namespace vantor {

using platform::Path;
using Config = ParakeetLanguageModelConfig; // describes the speech recogniser for one language

namespace {

/// If there are two encoders, `encoderFileName` is the 8-bit one.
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

ModelHub::Names filesOf(const Config& config, const std::vector<std::string>& models) {
    ModelHub::Names names(models.begin(), models.end());
    names.insert(config.vocabularyFileName);
    return names;
}

/// The hub puts the files into a folder named after their repository, so it can't use one with another name.
ModelHub::Request requestFor(const Config& config, const Path& requestedFolder,
                             const ProgressHandler& progressHandler) {
    const auto root = ModelHub::rootOf(config.repo, requestedFolder);
    if (!root)
        throw AsrModelsError::loadingFailed(
            fmt::format("The folder of the {} models must be named {}, not {}", config.displayName,
                        repoInfo(config.repo).folderName, requestedFolder.string()));
    return {.repo = config.repo, .directory = *root, .progressHandler = progressHandler};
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
        return ModelHub::hasFiles(config.repo, folder, filesOf(config, modelsOf(config, encoder)));
    };
    return hasFiles(encoderOf(config, /*useInt8Encoder=*/true)) ||
           hasFiles(encoderOf(config, /*useInt8Encoder=*/false));
}

ParakeetLanguageModels ParakeetLanguageModels::load(const Config& config, const Path& requestedFolder,
                                                    const Options& options) {
    const AppLogger logger(config.loggerCategory);
    const platform::MLModelConfiguration configuration =
        options.configuration.value_or(defaultConfiguration());
    const std::string encoder = encoderOf(config, options.useInt8Encoder);
    const std::vector<std::string> names = modelsOf(config, encoder);
    const auto open = [&](const Path& folder) {
        logger.info(fmt::format("Loading {} models from: {}", config.displayName, folder.string()));
        const auto models =
            ModelHub::openModels(folder, names, configuration.computeUnits, options.progressHandler);
        const char* const label = !config.hasFp32Encoder   ? "default"
                                  : options.useInt8Encoder ? "int8"
                                                           : "fp32";
        logger.info(fmt::format("Loaded preprocessor, encoder ({}), decoder{}", label,
                                config.jointFileName ? ", and joint" : ""));
        return ParakeetLanguageModels{models.at(config.preprocessorFileName),
                                      models.at(encoder),
                                      models.at(config.decoderFileName),
                                      config.jointFileName ? std::optional(models.at(*config.jointFileName))
                                                           : std::nullopt,
                                      configuration,
                                      loadVocabulary(config, folder),
                                      config.blankId};
    };
    ParakeetLanguageModels result = ModelHub::loadWithRecovery(
        requestFor(config, requestedFolder, options.progressHandler), filesOf(config, names), open);
    logger.info(fmt::format("Successfully loaded {} models with {} tokens", config.displayName,
                            result.vocabulary.size()));
    return result;
}

Path ParakeetLanguageModels::download(const Config& config, const Options& options,
                                      const std::optional<Path>& requestedFolder, bool downloadBothEncoders,
                                      bool force) {
    const AppLogger logger(config.loggerCategory);
    ModelHub::Request request =
        requestFor(config, requestedFolder.value_or(defaultCacheDirectory(config)), options.progressHandler);
    const std::string encoder = encoderOf(config, options.useInt8Encoder);
    const std::string otherEncoder = encoderOf(config, !options.useInt8Encoder);
    std::vector<std::string> models = modelsOf(config, encoder);
    if (downloadBothEncoders && otherEncoder != encoder) models.push_back(otherEncoder);
    const ModelHub::Names names = filesOf(config, models);
    if (const auto present = ModelHub::findFiles(request, names); present && !force) {
        logger.info(fmt::format("{} models already present at: {}", config.displayName, present->string()));
        return *present;
    }
    request.forceDownload = force;
    return ModelHub::loadWithRecovery(request, names, [&](const Path& folder) {
        // Check the files.
        ModelHub::openModels(folder, models, defaultConfiguration().computeUnits, options.progressHandler);
        loadVocabulary(config, folder);
        logger.info(fmt::format("Successfully downloaded {} models", config.displayName));
        return folder;
    });
}

} // namespace vantor
