#include "VantorAudio/Multilingual/SharedNemotronMultilingualModels.h"

#include "Platform/Net/Url.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/ModelHub/ModelRegistry.h"
#include "VantorAudio/ModelHub/RepositoryDownload.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <exception>

namespace vantor {

namespace files = platform::files;
namespace names = ModelNames::NemotronMultilingualStreaming;
using platform::Path;
using Shared = SharedNemotronMultilingualModels;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("NemotronMultilingualStreaming");
    return instance;
}

std::string subPath(const Shared::Variant& variant) {
    return fmt::format("{}/{}ms", Shared::languageDirectory(variant.languageCode), variant.chunkMs);
}

ModelHub::Request request(const Shared::Variant& variant) {
    return {.repo = Repo::nemotronMultilingual,
            .directory = variant.directory.value_or(MLModelConfigurationUtils::defaultModelsDirectory()),
            .progressHandler = variant.progressHandler,
            .subdirectory = subPath(variant),
            .shouldSkip = [](const std::string& path) { return path.find(".mlpackage") != path.npos; }};
}

Path folderOf(const Shared::Variant& variant) {
    const ModelHub::Request wanted = request(variant);
    return ModelHub::repositoryFolder(wanted.repo, wanted.directory) / *wanted.subdirectory;
}

/// The old table stands aside until the new one has arrived.
void renewTokenizer(const Shared::Variant& variant, const Path& table, const Path& aside) {
    const ModelHub::Request wanted = request(variant);
    const ModelHub::Lock lock(wanted);
    const auto ignoringFailure = [](const auto& change) {
        try {
            change();
        } catch (const platform::FileError& error) {
            logger().info(error.what());
        }
    };
    if (files::exists(table)) {
        if (!Shared::tokenizerHasCorruptBlankEntry(table, table.parent_path() / names::metadata))
            return; // another program was faster
        logger().warning("Cached tokenizer.json at " + table.string() +
                         " has a corrupt duplicate '<blank>' entry — re-downloading the fixed file");
        ignoringFailure([&] { files::remove(aside); });
        files::move(table, aside);
    }
    try {
        // As it is now: the release that the other files come from has the bad one.
        const std::string path = subPath(variant) + "/" + names::tokenizer;
        const std::string url =
            ModelRegistry::resolveModel(repoInfo(wanted.repo).remotePath, platform::Url::encodedPath(path),
                                        RepositoryDownload::expectedRevision(wanted.repo));
        files::write(table, ModelHub::fetchFile(url, path));
        ignoringFailure([&] { files::remove(aside); });
        logger().info("Repaired tokenizer.json for " + subPath(variant));
    } catch (const std::exception& error) {
        if (!files::exists(table)) ignoringFailure([&] { files::move(aside, table); });
        if (dynamic_cast<const platform::CancellationError*>(&error)) throw;
        logger().warning(
            fmt::format("Could not re-download tokenizer.json ({}); keeping the cached copy", error.what()));
    }
}

} // namespace

platform::MLModelConfiguration Shared::defaultConfiguration() {
    return MLModelConfigurationUtils::defaultConfiguration(platform::MLComputeUnits::cpuAndNeuralEngine);
}

Shared Shared::preloadShared(const Path& folder,
                             const std::optional<platform::MLModelConfiguration>& configuration) {
    using enum NemotronNetwork;
    Shared models{.networks = {},
                  .config = {},
                  .tokenizer = {},
                  .mlConfiguration = configuration.value_or(defaultConfiguration())};
    logger().info("Preloading shared Nemotron multilingual models from " + folder.string() + "...");
    const Path metadata = folder / names::metadata;
    if (!files::exists(metadata))
        throw ASRError::processingFailed("metadata.json not found at " + metadata.string() + ".");
    models.config = NemotronMultilingualStreamingConfig::fromFile(metadata);
    models.config.requireUsable();
    logger().info(fmt::format("Loaded multilingual config: {}ms chunks, vocab={}, {} prompts",
                              models.config.chunkMs, models.config.vocabSize, models.config.numPrompts));

    for (const NemotronNetwork network : {encoder, decoder, joint, decoderJointArgmax, decoderJointNoEncProj,
                                          decoderJoint, jointNoEncProjBatched}) {
        const auto own =
            network == jointNoEncProjBatched
                ? NemotronNetworkFiles::computeUnitOverride(NemotronNetworkFiles::batchedJointVariable,
                                                            models.mlConfiguration, logger())
                : models.mlConfiguration;
        const auto file = NemotronNetworkFiles::find(folder, network);
        if (!file && network == encoder)
            throw ASRError::processingFailed(fmt::format("Neither {} nor {} found in {}", names::encoderFile,
                                                         names::encoderPackage, folder.string()));
        if (!file) continue;
        models.networks.emplace(network, platform::MLModel(*file, own));
        if (network != encoder)
            logger().info(
                (file->extension() == ".mlmodelc" ? "Loaded shared " : "Compiled + loaded shared ") +
                file->filename().string());
        else if (NemotronNetworkFiles::encoderIsStateful(models.networks))
            logger().info("Encoder has MLState — per-stream state will be allocated on consumer init");
    }

    const bool hasDecoder = models.networks.contains(decoder), hasJoint = models.networks.contains(joint);
    if (!NemotronNetworkFiles::hasDecodePath(models.networks))
        throw ASRError::processingFailed("No decode path in " + folder.string() +
                                         ": provide a fused decoder_joint (B1/B3) or both bare "
                                         "decoder.mlmodelc + joint.mlmodelc.");
    if (models.networks.contains(jointNoEncProjBatched)) {
        if (!hasDecoder || !hasJoint)
            throw ASRError::processingFailed(
                "Smart-spec asset joint_noencproj_batched present but bare decoder/joint missing — K=4 needs "
                "both. Either add them or remove the smart-spec asset.");
    } else if (!hasDecoder && !hasJoint) {
        logger().info("Lean B1 ship: bare decoder/joint omitted; using fused decode path only.");
    }
    models.tokenizer = std::make_shared<const NemotronMultilingualTokenizer>(folder / names::tokenizer,
                                                                             models.config.langTagTokenIds);
    logger().info("Shared models preload complete — ready for N consumers");
    return models;
}

std::string Shared::languageDirectory(const std::string& languageCode) {
    const std::string code = platform::text::lowercased(languageCode);
    static constexpr std::array latin{"en", "es", "fr", "it", "pt", "de"};
    const bool isLatin =
        std::ranges::any_of(latin, [&](const char* start) { return code.starts_with(start); });
    return isLatin ? "latin" : "multilingual";
}

Path Shared::downloadVariant(const Variant& variant) {
    const Path folder = folderOf(variant), table = folder / names::tokenizer;
    if (!files::exists(folder / names::metadata)) {
        logger().info("Downloading multilingual variant " + subPath(variant) + " (.mlmodelc only)...");
        ModelHub::download(request(variant));
        return folder;
    }
    Path aside = table;
    aside += ".corrupt";
    const bool wasInterrupted = !files::exists(table) && files::exists(aside);
    if (wasInterrupted || tokenizerHasCorruptBlankEntry(table, folder / names::metadata))
        renewTokenizer(variant, table, aside);
    else
        logger().info("Using cached multilingual variant at " + folder.string());
    return folder;
}

Shared Shared::downloadAndPreloadShared(const Variant& variant,
                                        const std::optional<platform::MLModelConfiguration>& configuration) {
    const bool wasThere = files::exists(folderOf(variant) / names::metadata);
    const Path folder = downloadVariant(variant);
    try {
        return preloadShared(folder, configuration);
    } catch (const std::exception& error) {
        if (!wasThere || ModelHub::offlineMode() || dynamic_cast<const platform::CancellationError*>(&error))
            throw;
        // The download that brought "metadata.json" may have ended there.
        const std::exception_ptr first = std::current_exception();
        try {
            return ModelHub::loadWithRecovery(
                request(variant), {}, [&](const Path&) { return preloadShared(folder, configuration); });
        } catch (const platform::CancellationError&) {
            throw;
        } catch (const std::exception& second) {
            logger().warning(fmt::format("Fetching the models anew didn't help: {}", second.what()));
            std::rethrow_exception(first);
        }
    }
}

bool Shared::tokenizerHasCorruptBlankEntry(const Path& tokenizerPath, const Path& metadataPath) {
    try {
        const auto blank = NemotronMultilingualStreamingConfig::fromFile(metadataPath).blankIdx;
        const platform::Json table =
            platform::Json::parse(files::read(tokenizerPath), platform::Json::RepeatedKeys::allowed);
        if (!table.object() ||
            std::ranges::any_of(*table.object(), [](const auto& entry) { return !entry.second.string(); }))
            return false;
        return std::ranges::any_of(*table.object(), [&](const auto& entry) {
            const auto id = platform::numbers::parseInteger(entry.first, true);
            return *entry.second.string() == "<blank>" && id && *id != blank;
        });
    } catch (const std::exception&) { // whoever loads it will say what is wrong
        return false;
    }
}

} // namespace vantor
