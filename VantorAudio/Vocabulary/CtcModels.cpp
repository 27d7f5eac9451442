#include "VantorAudio/Vocabulary/CtcModels.h"

#include "Platform/Json/Json.h"
#include "Platform/Models/ComputeUnits.h"
#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/AsrModelsError.h"
#include "VantorAudio/Vocabulary/CtcTokenizer.h"

#include <fmt/format.h>

#include <array>
#include <utility>

namespace vantor {

namespace names = ModelNames::CTC;
using platform::MLComputeUnits;
using platform::MLModel;
using platform::Path;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("CtcModels");
    return instance;
}

constexpr std::array variants{
    CtcModelVariantInfo{"ctc110m", "Parakeet CTC 110M (hybrid)", Repo::parakeetCtc110m},
    CtcModelVariantInfo{"ctc06b", "Parakeet CTC 0.6B (pure)", Repo::parakeetCtc06b},
};

const ModelHub::Names& requiredFiles() {
    static const ModelHub::Names files{names::melSpectrogramPath, names::audioEncoderPath,
                                       names::vocabularyPath, "tokenizer.json"};
    return files;
}

TokenPieces readVocabulary(const Path& file) {
    const auto content = platform::files::readIfPresent(file);
    if (!content) throw AsrModelsError::modelNotFound(names::vocabularyPath, file);
    const auto json = platform::Json::parse(*content, platform::Json::RepeatedKeys::allowed);
    TokenPieces pieces = tokenPiecesFromObject(json).value_or(TokenPieces());
    logger().info(fmt::format("Loaded CTC vocabulary with {} tokens from {}", pieces.size(), file.string()));
    return pieces;
}

/// Opens the models and reads their vocabulary. Calls `report` with the completed fraction and the next file.
template<class Report>
CtcModels open(const Path& folder, CtcModelVariant variant, const Report& report) {
    const auto model = [&](const char* name, const char* file,
                           const platform::MLModelConfiguration& configuration) {
        if (!platform::files::exists(folder / file)) throw AsrModelsError::modelNotFound(name, folder / file);
        return MLModel(folder / file, configuration);
    };
    report(0, names::melSpectrogramPath);
    MLModel melSpectrogram =
        model("MelSpectrogram", names::melSpectrogramPath, CtcModels::melSpectrogramConfiguration());
    report(0.5, names::audioEncoderPath);
    MLModel encoder = model("AudioEncoder", names::audioEncoderPath, CtcModels::defaultConfiguration());
    CtcModels models{.melSpectrogram = std::move(melSpectrogram),
                     .encoder = std::move(encoder),
                     .configuration = CtcModels::defaultConfiguration(),
                     .vocabulary = readVocabulary(folder / names::vocabularyPath),
                     .variant = variant,
                     .directory = folder};
    report(1, "");
    return models;
}

ModelHub::Request requestFor(CtcModelVariant variant, const std::optional<Path>& folder,
                             const ProgressHandler& progressHandler) {
    ModelHub::Request request{.repo = variantInfo(variant).repo, .progressHandler = progressHandler};
    // A request names the folder that contains the repositories' folders.
    if (folder) request.directory = platform::files::withoutSlash(*folder).parent_path();
    return request;
}

} // namespace

const CtcModelVariantInfo& variantInfo(CtcModelVariant variant) { return variants.at(std::size_t(variant)); }

std::optional<CtcModelVariant> ctcModelVariant(std::string_view name) {
    for (std::size_t i = 0; i < variants.size(); ++i)
        if (variants[i].rawValue == name) return CtcModelVariant(i);
    return std::nullopt;
}

platform::MLModelConfiguration CtcModels::defaultConfiguration() {
    return MLModelConfigurationUtils::defaultConfiguration(MLComputeUnits::cpuAndNeuralEngine);
}

platform::MLModelConfiguration CtcModels::melSpectrogramConfiguration() {
    return MLModelConfigurationUtils::defaultConfiguration(MLComputeUnits::cpuOnly);
}

Path CtcModels::defaultCacheDirectory(CtcModelVariant variant) {
    return MLModelConfigurationUtils::defaultModelsDirectory(variantInfo(variant).repo);
}

bool CtcModels::modelsExist(const Path& folder) {
    const Repo anyVariant = Repo::parakeetCtc110m; // all variants have the same files
    return ModelHub::hasFiles(anyVariant, folder, requiredFiles());
}

CtcModels CtcModels::downloadAndLoad(CtcModelVariant variant, const std::optional<Path>& folder,
                                     const ProgressHandler& progressHandler) {
    const ModelHub::Request request = requestFor(variant, folder, progressHandler);
    const char* name = variantInfo(variant).displayName;
    CtcModels models = ModelHub::loadWithRecovery(request, requiredFiles(), [&](const Path& modelFolder) {
        logger().info(fmt::format("Loading CTC models ({}) from: {}", name, modelFolder.string()));
        return open(modelFolder, variant, [&](double fraction, const char* next) {
            // The first half was the download.
            if (progressHandler) progressHandler({0.5 + fraction / 2, downloadPhase::Compiling{next}});
        });
    });
    logger().info(fmt::format("Successfully loaded CTC models ({}) and vocabulary", name));
    return models;
}

Path CtcModels::download(CtcModelVariant variant, const std::optional<Path>& folder, bool force,
                         const ProgressHandler& progressHandler) {
    ModelHub::Request request = requestFor(variant, folder, progressHandler);
    const char* name = variantInfo(variant).displayName;
    if (const auto present = ModelHub::findFiles(request, requiredFiles()); present && !force) {
        logger().info("CTC models already present at: " + present->string());
        return *present;
    }
    request.forceDownload = force;
    const Path downloaded = ModelHub::ensureFiles(request, requiredFiles());
    // Check that the models load. This only downloads them again if they are damaged.
    const CtcModels opened = downloadAndLoad(variant, downloaded, progressHandler);
    logger().info(fmt::format("Successfully downloaded CTC models ({})", name));
    return *opened.directory;
}

CtcModels CtcModels::loadDirect(const Path& folder, CtcModelVariant variant) {
    logger().info("Loading CTC models directly from: " + folder.string());
    CtcModels models = open(folder, variant, [](double, const char*) {});
    for (const auto& [name, file] : {std::pair("MelSpectrogram", names::melSpectrogramPath),
                                     std::pair("AudioEncoder", names::audioEncoderPath)})
        logger().info(fmt::format("Loaded {} directly from: {}", name, (folder / file).string()));
    logger().info(fmt::format("CTC encoder loaded with computeUnits: {} (MelSpectrogram: cpuOnly)",
                              nameOf(models.configuration.computeUnits)));
    logger().info(
        fmt::format("Successfully loaded CTC models directly ({} vocab tokens)", models.vocabulary.size()));
    return models;
}

CtcVocabulary loadWithCtcTokens(const Path& vocabularyFile, CtcModelVariant variant) {
    CtcModels models = CtcModels::downloadAndLoad(variant);
    CustomVocabularyContext vocabulary = CustomVocabularyContext::loadVocabularyFile(vocabularyFile);
    const CtcTokenizer tokenizer = CtcTokenizer::load(*models.directory);
    for (CustomVocabularyTerm& term : vocabulary.terms) {
        term.ctcTokenIds = tokenizer.encodeTerm(term);
        term.tokenIds.reset(); // are only a substitute for missing `ctcTokenIds`
    }
    std::erase_if(vocabulary.terms, [](const auto& term) { return term.ctcTokenIds->empty(); });
    return {std::move(vocabulary), std::move(models)};
}

} // namespace vantor
