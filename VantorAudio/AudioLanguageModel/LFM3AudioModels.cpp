#include "VantorAudio/AudioLanguageModel/LFM3AudioModels.h"

#include "Platform/System/Files.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <fmt/format.h>

#include <utility>

namespace vantor {

namespace files = platform::files;
namespace names = ModelNames::LFM3Audio;
using platform::MLComputeUnits;
using platform::MLModel;
using platform::Path;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("LFM3AudioModels");
    return instance;
}

void requireCoreML(const LFM3AudioOptions& options) {
    if (options.backend != LFM3AudioBackend::coreML)
        throw LFM3AudioError::unsupportedPlatform(
            "The LFM3-Audio Core AI backend needs macOS 27 / iOS 27 (Core AI); use .coreML");
}

/// Loads a function of a model package: one of several variants of the network. All functions that are loaded
/// from a package share its weights in memory.
MLModel loadModel(const std::string& package, const Path& folder, const std::string& function,
                  MLComputeUnits units) {
    const std::string name = names::compiledModelFile(package);
    const auto model = files::joinedSafely(folder, name);
    if (!model) throw LFM3AudioError::invalidModel("package " + package);
    if (const auto file = MLModel::find(*model))
        return MLModel(*file, {.computeUnits = units, .functionName = function});
    throw LFM3AudioError::modelNotFound(name);
}

std::string withoutExtension(const std::string& package) {
    return Path(package).replace_extension().string();
}

/// Loads the decoder's stages. Each has several functions, one for each possible number of rows (tokens of
/// text or audio) per call. The functions for `deferredPrefillRows` are loaded only on first use.
LFM3AudioStageModels loadStages(const LFM3AudioPackConfig& config, const Path& folder, MLComputeUnits units) {
    LFM3AudioStageModels stages;
    for (const auto& [rowsPerCall, usableCacheSlots, functions] : config.callPlans()) {
        const bool isDeferred = LFM3AudioConfig::contains(LFM3AudioConfig::deferredPrefillRows, rowsPerCall);
        for (std::size_t stage = 0; stage < functions.size(); ++stage) {
            const std::string& function = functions[stage];
            const std::string key = lfm3AudioStageKey(stage, function);
            if (stages.contains(key)) continue;
            if (stage >= config.stages.size())
                throw LFM3AudioError::invalidModel(fmt::format("stage {}", stage));
            const std::string package = withoutExtension(config.stages[stage].package);
            if (isDeferred)
                stages.emplace(key, [=] {
                    logger().info("Loading backbone " + package + " " + function + " on first use");
                    return loadModel(package, folder, function, units);
                });
            else
                stages.emplace(key, loadModel(package, folder, function, units));
        }
    }
    return stages;
}

} // namespace

LFM3AudioModels LFM3AudioModels::downloadAndLoad(const LFM3AudioOptions& options,
                                                 const ProgressHandler& progressHandler) {
    requireCoreML(options);
    const ModelHub::Request request{
        .repo = Repo::lfm3Audio, .variant = "recognition", .progressHandler = progressHandler};
    return ModelHub::loadWithRecovery(request, {}, [&](const Path& folder) { return load(folder, options); });
}

LFM3AudioModels LFM3AudioModels::load(const Path& folder, const LFM3AudioOptions& options) {
    requireCoreML(options);
    const LFM3AudioPackConfig config = LFM3AudioPackConfig::load(folder / names::packConfigFile);
    const std::vector<int>& shape = config.embedding.shape;
    if (shape.size() != 2) throw LFM3AudioError::invalidModel("embedding shape");
    const auto embedding = LFM3AudioEmbeddingTable::mapped(folder / names::embeddingFile, shape[0], shape[1]);
    const Path tokenizerFile = folder / names::tokenizerFile;
    if (!files::exists(tokenizerFile)) throw LFM3AudioError::modelNotFound(names::tokenizerFile);
    LFM3AudioTokenizer tokenizer(tokenizerFile);

    const LFM3AudioComputeUnits& units = options.computeUnits;
    const auto loadEncoder = [&](int tokensPerCall, MLComputeUnits computeUnits) {
        const std::string function = fmt::format("n{}", tokensPerCall);
        return std::pair(tokensPerCall, loadModel(names::encoder, folder, function, computeUnits));
    };
    LFM3AudioStageModels stages = loadStages(config, folder, units.languageModel);
    // A token stands for 80 ms. So the encoder reads 1 s of live sound at once, or 8 or 30 s of a recording.
    LFM3AudioModels models{
        .config = config,
        .embedding = embedding,
        .tokenizer = std::move(tokenizer),
        .stages = std::move(stages),
        .head = loadModel(withoutExtension(config.head.package), folder, "", units.languageModel),
        .encoder = {loadEncoder(12, units.liveEncoder), loadEncoder(96, units.offlineEncoder),
                    loadEncoder(375, units.offlineEncoder)},
    };
    logger().info("Loaded LFM3-Audio-2B (coreml, recognition only)");
    return models;
}

} // namespace vantor
