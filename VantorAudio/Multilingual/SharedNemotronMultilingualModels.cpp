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
#include <set>

namespace vantor {

namespace files = platform::files;
namespace names = ModelNames::NemotronMultilingualStreaming;
using platform::Path;
using SharedModels = SharedNemotronMultilingualModels;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("NemotronMultilingualStreaming");
    return instance;
}

std::string subPath(const SharedModels::Variant& variant) {
    return fmt::format("{}/{}ms", SharedModels::languageDirectory(variant.languageCode), variant.chunkMs);
}

ModelHub::Request request(const SharedModels::Variant& variant) {
    return {.repo = Repo::nemotronMultilingual,
            .directory = variant.directory.value_or(MLModelConfigurationUtils::defaultModelsDirectory()),
            .progressHandler = variant.progressHandler,
            .subdirectory = subPath(variant),
            .shouldSkip = [](const std::string& path) { return path.find(".mlpackage") != path.npos; }};
}

/// Returns what every variant has: a folder with metadata. The networks differ.
ModelHub::Names requiredFiles(const SharedModels::Variant& variant) {
    return {subPath(variant), subPath(variant) + "/" + names::metadata};
}

/// Whether two vocabularies are equal, apart from the ids that are "<blank>" in one of them.
bool differOnlyInBlankToken(TokenPieces first, TokenPieces second) {
    std::set<int> blankIds;
    for (const TokenPieces* const pieces : {&first, &second})
        for (const auto& [id, piece] : *pieces)
            if (piece == "<blank>") blankIds.insert(id);
    for (const int id : blankIds) {
        first.erase(id);
        second.erase(id);
    }
    return first == second;
}

/// Replaces a faulty "tokenizer.json" with the repository's current one, if it has the same words. The
/// release that the other files come from has only the faulty one.
void repairTokenizer(const SharedModels::Variant& variant, const Path& tokenizerFile) {
    const ModelHub::Request wanted = request(variant);
    const ModelHub::Lock lock(wanted);
    const Path backup = Path(tokenizerFile) += ".corrupt"; // left behind by an older version that was killed
    if (files::exists(backup) && files::exists(tokenizerFile))
        files::remove(backup);
    else if (files::exists(backup))
        files::move(backup, tokenizerFile);
    const Path metadata = tokenizerFile.parent_path() / names::metadata;
    if (!SharedModels::tokenizerHasCorruptBlankEntry(tokenizerFile, metadata)) return;
    logger().warning("Cached tokenizer.json at " + tokenizerFile.string() +
                     " has a corrupt duplicate '<blank>' entry — re-downloading the fixed file");
    const std::string path = subPath(variant) + "/" + names::tokenizer;
    const std::string currentRevision = RepositoryDownload::expectedRevision(wanted.repo); // usually "main"
    const std::string url = ModelRegistry::resolveModel(repoInfo(wanted.repo).remotePath,
                                                        platform::Url::encodedPath(path), currentRevision);
    constexpr int maxAttempts = 1, minBackoff = 0; // the user is waiting, and the faulty file works, too
    const std::string fixed =
        ModelHub::fetchFile(url, path, maxAttempts, minBackoff, ModelHub::updateTimeoutSeconds);
    const auto old = parseTokenPieces(files::read(tokenizerFile)), pieces = parseTokenPieces(fixed);
    if (!old || !pieces || !differOnlyInBlankToken(*old, *pieces))
        throw ASRError::processingFailed("it belongs to another release"); // completes the caller's message
    files::write(tokenizerFile, fixed);
    logger().info("Repaired tokenizer.json for " + subPath(variant));
}

} // namespace

platform::MLModelConfiguration SharedModels::defaultConfiguration() {
    return MLModelConfigurationUtils::defaultConfiguration(platform::MLComputeUnits::cpuAndNeuralEngine);
}

SharedModels SharedModels::preloadShared(const Path& folder,
                                         const std::optional<platform::MLModelConfiguration>& configuration) {
    using enum NemotronNetwork;
    SharedModels models{.networks = {},
                        .config = {},
                        .tokenizer = {},
                        .mlConfiguration = configuration.value_or(defaultConfiguration())};
    logger().info("Preloading shared Nemotron multilingual models from " + folder.string() + "...");
    const Path metadata = folder / names::metadata;
    if (!files::exists(metadata))
        throw ASRError::processingFailed("metadata.json not found at " + metadata.string() + ".");
    models.config = NemotronMultilingualStreamingConfig::fromFile(metadata);
    models.config.validate();
    logger().info(fmt::format("Loaded multilingual config: {}ms chunks, vocab={}, {} prompts",
                              models.config.chunkMs, models.config.vocabSize, models.config.numPrompts));

    for (const NemotronNetwork network : {encoder, decoder, joint, decoderJointArgmax, decoderJointNoEncProj,
                                          decoderJoint, jointNoEncProjBatched}) {
        auto networkConfiguration = models.mlConfiguration;
        if (network == jointNoEncProjBatched)
            networkConfiguration = NemotronNetworkFiles::computeUnitOverride(
                NemotronNetworkFiles::batchedJointVariable, networkConfiguration, logger());
        const auto file = NemotronNetworkFiles::find(folder, network);
        if (!file && network == encoder)
            throw ASRError::processingFailed(fmt::format("Neither {} nor {} found in {}", names::encoderFile,
                                                         names::encoderPackage, folder.string()));
        if (!file) continue;
        models.networks.emplace(network, platform::MLModel(*file, networkConfiguration));
        if (network != encoder)
            logger().info(
                (file->extension() == ".mlmodelc" ? "Loaded shared " : "Compiled + loaded shared ") +
                file->filename().string());
        else if (NemotronNetworkFiles::encoderIsStateful(models.networks))
            logger().info("Encoder has MLState — per-stream state will be allocated on consumer init");
    }

    // In these messages, B1 and B3 are fused networks (see NemotronNetwork), and a "lean B1 ship" is a folder
    // without `decoder` and `joint`. "Smart-spec" looks for a token in K frames at once, usually 4.
    const bool hasDecoder = models.networks.contains(decoder), hasJoint = models.networks.contains(joint);
    if (!NemotronNetworkFiles::canFindTokens(models.networks))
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
    NemotronNetworkFiles::requireCompatible(models.networks, models.config);
    models.tokenizer = std::make_shared<const NemotronMultilingualTokenizer>(folder / names::tokenizer,
                                                                             models.config.langTagTokenIds);
    logger().info("Shared models preload complete — ready for N consumers");
    return models;
}

std::string SharedModels::languageDirectory(const std::string& languageCode) {
    const std::string code = platform::text::lowercased(languageCode);
    static constexpr std::array latin{"en", "es", "fr", "it", "pt", "de"}; // those of the "latin" models
    const bool isLatin =
        std::ranges::any_of(latin, [&](const char* start) { return code.starts_with(start); });
    return isLatin ? "latin" : "multilingual";
}

Path SharedModels::downloadVariant(const Variant& variant) {
    const auto present = ModelHub::findFiles(request(variant), requiredFiles(variant));
    if (!present) {
        logger().info("Downloading multilingual variant " + subPath(variant) + " (.mlmodelc only)...");
        return ModelHub::ensureFiles(request(variant), requiredFiles(variant)) / subPath(variant);
    }
    const Path folder = *present / subPath(variant), tokenizerFile = folder / names::tokenizer;
    if (files::exists(tokenizerFile) &&
        !tokenizerHasCorruptBlankEntry(tokenizerFile, folder / names::metadata)) {
        logger().info("Using cached multilingual variant at " + folder.string());
        return folder;
    }
    try {
        repairTokenizer(variant, tokenizerFile);
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const std::exception& error) {
        logger().warning(
            fmt::format("Could not re-download tokenizer.json ({}); keeping the cached copy", error.what()));
    }
    return folder;
}

SharedModels
SharedModels::downloadAndPreloadShared(const Variant& variant,
                                       const std::optional<platform::MLModelConfiguration>& configuration) {
    downloadVariant(variant);
    return ModelHub::loadWithRecovery(request(variant), requiredFiles(variant), [&](const Path& folder) {
        return preloadShared(folder / subPath(variant), configuration);
    });
}

bool SharedModels::tokenizerHasCorruptBlankEntry(const Path& tokenizerPath, const Path& metadataPath) {
    try {
        const auto blank = NemotronMultilingualStreamingConfig::fromFile(metadataPath).blankIdx;
        const platform::Json pieces =
            platform::Json::parse(files::read(tokenizerPath), platform::Json::RepeatedKeys::allowed);
        const auto isText = [](const auto& entry) { return entry.second.string() != nullptr; };
        const bool isReadable = pieces.object() && std::ranges::all_of(*pieces.object(), isText);
        if (!isReadable) return false; // loading the file will report this
        return std::ranges::any_of(*pieces.object(), [&](const auto& entry) {
            constexpr bool allowPlus = true; // like `tokenPiecesFromObject`, which will read the file
            const auto id = platform::numbers::parseInteger(entry.first, allowPlus);
            return *entry.second.string() == "<blank>" && id && *id != blank;
        });
    } catch (const std::exception&) { // loading the files will report the error
        return false;
    }
}

} // namespace vantor
