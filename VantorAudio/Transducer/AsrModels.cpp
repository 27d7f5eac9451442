#include "VantorAudio/Transducer/AsrModels.h"

#include "Platform/Json/Json.h"
#include "Platform/Models/ArrayConstraint.h"
#include "Platform/Models/ComputeUnits.h"
#include "Platform/System/Date.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/AsrModelsError.h"
#include "VantorAudio/Recognition/ModelInputs.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>

namespace vantor {

namespace files = platform::files;
namespace names = ModelNames::ASR;
using platform::MLComputeUnits;
using platform::MLModel;
using platform::MLModelConfiguration;
using platform::Path;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("AsrModels");
    return instance;
}

/// One compiled model of a version's folder.
struct ModelSpec {
    const char* label;
    std::string fileName;
    MLComputeUnits computeUnits;
};

MLModelConfiguration configurationOf(const AsrModels::Options& options) {
    return options.configuration.value_or(AsrModels::defaultConfiguration());
}

ModelSpec encoderOf(const AsrModels::Options& options, MLComputeUnits units) {
    return {"Encoder",
            options.version == AsrModelVersion::v3 ? names::encoderFileName(options.encoderPrecision)
                                                   : names::encoderFile,
            options.encoderComputeUnits.value_or(units)};
}

/// Returns the preprocessor, the encoder (if separate), the prediction network and the joint network. By
/// default, they run on `units`. A preprocessor that doesn't include the encoder always runs on the CPU.
std::vector<ModelSpec> modelsOf(const AsrModels::Options& options, MLComputeUnits units) {
    const AsrModelVersionInfo& version = versionInfo(options.version);
    const MLComputeUnits preprocessorUnits = version.hasFusedEncoder ? units : MLComputeUnits::cpuOnly;
    std::vector<ModelSpec> models{{"Preprocessor", names::preprocessorFile, preprocessorUnits}};
    if (!version.hasFusedEncoder) models.push_back(encoderOf(options, units));
    models.push_back({"Decoder", version.decoderFile, units});
    models.push_back({"Joint", version.jointFile, units});
    return models;
}

/// Loads all required networks, but not the vocabulary. Checks that their inputs have the expected sizes.
AsrModels assemble(const AsrModels::Options& options, const std::function<MLModel(const ModelSpec&)>& open) {
    const AsrModelVersionInfo& version = versionInfo(options.version);
    const MLModelConfiguration configuration = configurationOf(options);
    std::map<std::string, MLModel> opened;
    for (const ModelSpec& model : modelsOf(options, configuration.computeUnits))
        opened.emplace(model.label, open(model));
    const MLModel& preprocessor = opened.at("Preprocessor");
    const auto encoder = version.hasFusedEncoder ? std::nullopt : std::optional(opened.at("Encoder"));
    const MLModel& decoder = opened.at("Decoder");
    const MLModel& joint = opened.at("Joint");
    const std::int64_t width = ASRConstants::decoderHiddenSize;
    requireInput(decoder, version.decoderFile, "h_in", {version.decoderLayers, 1, width});
    requireInput(joint, version.jointFile, "encoder_step", {1, version.encoderHiddenSize, 1});
    requireInput(joint, version.jointFile, "decoder_step", {1, width, 1});
    requireInput(preprocessor, names::preprocessorFile, "audio_signal", {1, ASRConstants::maxModelSamples});
    const auto* const mel =
        platform::arrayConstraint(preprocessor.modelDescription().outputDescriptionsByName, "mel");
    // Some preprocessors don't declare the shape of their output.
    if (encoder && mel && !mel->shape.empty() && std::ranges::min(mel->shape) > 0)
        requireInput(*encoder, encoderOf(options, configuration.computeUnits).fileName, "mel", mel->shape);
    return {.encoder = encoder,
            .preprocessor = preprocessor,
            .decoder = decoder,
            .joint = joint,
            .configuration = configuration,
            .version = options.version};
}

ModelHub::Request requestFor(const AsrModels::Options& options, const std::optional<Path>& folder) {
    ModelHub::Request request{.repo = versionInfo(options.version).repo,
                              .progressHandler = options.progressHandler};
    // A request names the folder that contains the models' folder.
    if (folder) request.directory = platform::files::withoutSlash(*folder).parent_path();
    if (options.version == AsrModelVersion::v3) request.variant = names::rawValue(options.encoderPrecision);
    return request;
}

ModelHub::Names requiredFiles(const AsrModels::Options& options) {
    ModelHub::Names files{versionInfo(options.version).vocabularyFile};
    const auto anyUnits = MLComputeUnits::cpuOnly; // only the names matter here
    for (const ModelSpec& model : modelsOf(options, anyUnits)) files.insert(model.fileName);
    return files;
}

TokenPieces parseVocabulary(const Path& file) {
    if (!files::exists(file)) {
        logger().warning("Vocabulary file not found at " + file.string() +
                         ". Please ensure the vocab file is downloaded with the models.");
        throw AsrModelsError::modelNotFound(file.filename().string(), file);
    }
    std::optional<platform::Json> json;
    try {
        json = platform::Json::parse(files::read(file), platform::Json::RepeatedKeys::allowed);
    } catch (const platform::Error& error) {
        logger().error("Failed to load or parse vocabulary file at " + file.string() + ": " + error.what());
        throw AsrModelsError::loadingFailed("Vocabulary parsing failed");
    }
    auto pieces = tokenPiecesFromArray(*json);
    if (!pieces) pieces = tokenPiecesFromObject(*json);
    if (!pieces) throw AsrModelsError::loadingFailed("Vocabulary file has unexpected format");
    logger().info(fmt::format("Loaded vocabulary with {} tokens from {}", pieces->size(), file.string()));
    return *pieces;
}

/// Returns the encoder's input length in frames.
std::optional<int> melFramesOf(const MLModel& encoder) {
    const auto* const mel =
        platform::arrayConstraint(encoder.modelDescription().inputDescriptionsByName, "mel");
    return mel && !mel->shape.empty() ? std::optional(int(mel->shape.back())) : std::nullopt;
}

/// Loads the encoder ladder: faster encoders for shorter sound, and sometimes the usual one. They are in the
/// file of the usual encoder, as further networks, called functions. The one for 5 s of sound is named
/// "enc_5000ms", and so on.
std::vector<EncoderLadderFunction> loadEncoderLadder(const Path& file, MLComputeUnits units,
                                                     const MLModel& defaultEncoder) {
    std::vector<std::string> functions;
    try {
        functions = MLModel::functionNames(file);
    } catch (const platform::MLModelError&) {
        return {}; // the default encoder, which is already loaded, can encode all sound
    }
    const auto defaultFrames = melFramesOf(defaultEncoder);
    std::vector<EncoderLadderFunction> encoders;
    for (const std::string& name : functions) {
        constexpr std::string_view prefix = "enc_", suffix = "ms";
        if (!name.starts_with(prefix) || !name.ends_with(suffix)) continue;
        std::string_view length = name;
        length.remove_prefix(prefix.size());
        length.remove_suffix(suffix.size());
        const auto milliseconds = platform::numbers::parseInteger(length, /*allowPlus=*/true);
        if (!milliseconds) continue;
        const double seconds = double(*milliseconds) / 1000;
        // A frame begins every 10 ms, and one more at the very end.
        const int expectedFrames = int(platform::numbers::truncated(seconds * 100).value_or(0)) + 1;
        if (defaultFrames == expectedFrames) {
            encoders.push_back({seconds, expectedFrames, defaultEncoder});
            continue;
        }
        const double start = platform::clocks::steadySeconds();
        try {
            const MLModel model(
                file,
                {.computeUnits = units, .allowLowPrecisionAccumulationOnGPU = true, .functionName = name});
            encoders.push_back({seconds, melFramesOf(model).value_or(expectedFrames), model});
            logger().info(fmt::format("Loaded encoder function {} in {:.0f} ms", name,
                                      (platform::clocks::steadySeconds() - start) * 1000));
        } catch (const platform::MLModelError& error) {
            logger().warning(fmt::format("Encoder function {} failed to load: {}", name, error.what()));
        }
    }
    std::ranges::stable_sort(encoders, {}, &EncoderLadderFunction::seconds); // the length of sound they take
    return encoders;
}

/// Loads the CTC head from the models' folder or, failing that, from the repository of the CTC models.
std::optional<MLModel> loadCtcHead(const Path& modelFolder, const ModelHub::Request& request,
                                   MLComputeUnits units) {
    const std::string file = names::ctcHeadFile;
    const Path local = modelFolder / file;
    if (files::exists(local)) {
        try {
            const MLModel model(local, {units});
            logger().info("[Beta] Loaded CTC head model from local directory");
            return model;
        } catch (const platform::MLModelError&) {
            logger().warning("CTC head model found but failed to load: " + local.string());
        }
    }
    ModelHub::Request ctcRequest = request;
    ctcRequest.repo = Repo::parakeetCtc110m;
    ctcRequest.subdirectory = file; // only this model, which is a folder, and not the large ones next to it
    try {
        const MLModel model = ModelHub::loadWithRecovery(
            ctcRequest, {}, [&](const Path& folder) { return MLModel(folder / file, {units}); });
        logger().info("[Beta] Loaded CTC head model from HF repo");
        return model;
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const std::exception& error) {
        logger().warning(fmt::format("CTC head model not available: {}", error.what()));
        return std::nullopt;
    }
}

} // namespace

const AsrModelVersionInfo& versionInfo(AsrModelVersion version) {
    static const std::array<AsrModelVersionInfo, 4> versions{{
        {.name = "v2", .repo = Repo::parakeetV2, .blankId = 1024},
        {.name = "v3",
         .repo = Repo::parakeetV3,
         .blankId = 8192,
         .isV3Family = true,
         .jointFile = names::jointV3File},
        {.name = "tdtCtc110m",
         .repo = Repo::parakeetTdtCtc110m,
         .blankId = 1024,
         .encoderHiddenSize = 512,
         .decoderLayers = 1,
         .hasFusedEncoder = true},
        {.name = "tdtJa",
         .repo = Repo::parakeetJa,
         .blankId = 3072,
         .decoderFile = ModelNames::TDTJa::decoderFile,
         .jointFile = ModelNames::TDTJa::jointFile,
         .vocabularyFile = ModelNames::TDTJa::vocabularyFile},
    }};
    return versions.at(std::size_t(version));
}

MLModelConfiguration AsrModels::defaultConfiguration() {
    return MLModelConfigurationUtils::defaultConfiguration(MLComputeUnits::cpuAndNeuralEngine);
}

MLModelConfiguration AsrModels::optimizedConfiguration(bool enableFP16) {
    const bool isBuildServer = platform::environment::get("CI").has_value();
    return {isBuildServer ? MLComputeUnits::cpuOnly : MLComputeUnits::cpuAndNeuralEngine, enableFP16};
}

Path AsrModels::defaultCacheDirectory(AsrModelVersion version) {
    return MLModelConfigurationUtils::defaultModelsDirectory(versionInfo(version).repo);
}

std::optional<AsrModelVersion> AsrModels::inferredVersion(const Path& folder) {
    using enum AsrModelVersion;
    const std::string path = platform::text::lowercased(files::withoutSlash(folder).string());
    const std::string last = Path(path).filename().string();
    const auto folderName = [](AsrModelVersion version) {
        return platform::text::lowercased(repoInfo(versionInfo(version).repo).folderName);
    };
    for (const AsrModelVersion version : {tdtCtc110m, v2, v3, tdtJa})
        if (last == folderName(version)) return version;
    for (const AsrModelVersion version : {tdtCtc110m, v2, v3, tdtJa})
        if (path.find(folderName(version)) != path.npos) return version;
    return std::nullopt;
}

bool AsrModels::modelsExist(const Path& folder, AsrModelVersion version, ParakeetEncoderPrecision precision) {
    const Options options{.version = version, .encoderPrecision = precision};
    return ModelHub::findFiles(requestFor(options, folder), requiredFiles(options)).has_value();
}

bool AsrModels::modelsExist(const Path& folder) {
    return modelsExist(folder, inferredVersion(folder).value_or(AsrModelVersion::v3));
}

bool AsrModels::isModelValid(AsrModelVersion version, ParakeetEncoderPrecision precision) {
    const Options options{.version = version, .encoderPrecision = precision};
    const char* label = "Files";
    try {
        const auto folder = ModelHub::findFiles(requestFor(options, {}), requiredFiles(options));
        if (!folder) {
            logger().info("Model validation failed: model files not found");
            return false;
        }
        for (const ModelSpec& model : modelsOf(options, MLComputeUnits::cpuOnly)) {
            label = model.label;
            const MLModel opened(*folder / model.fileName, {MLComputeUnits::cpuOnly});
        }
        return true;
    } catch (const std::exception& error) {
        logger().error(fmt::format("Model validation failed: {} - {}", label, error.what()));
        return false;
    }
}

Path AsrModels::download(const Options& options, const std::optional<Path>& requestedFolder, bool force) {
    ModelHub::Request request = requestFor(options, requestedFolder);
    request.forceDownload = force;
    const ModelHub::Names files = requiredFiles(options);
    if (const auto present = ModelHub::findFiles(request, files); present && !force) {
        logger().info("ASR models already present at: " + present->string());
        return *present;
    }
    return ModelHub::loadWithRecovery(request, files, [&](const Path& folder) {
        // Check the files.
        for (const ModelSpec& model : modelsOf(options, defaultConfiguration().computeUnits))
            ModelHub::openModels(folder, {model.fileName}, model.computeUnits, options.progressHandler);
        parseVocabulary(folder / versionInfo(options.version).vocabularyFile);
        logger().info("Successfully downloaded ASR models");
        return folder;
    });
}

AsrModels AsrModels::load(const Options& options, const std::optional<Path>& requestedFolder) {
    const ModelHub::Request request = requestFor(options, requestedFolder);
    return ModelHub::loadWithRecovery(request, requiredFiles(options), [&](const Path& folder) {
        logger().info("Loading ASR models from: " + folder.string());
        AsrModels models = assemble(options, [&](const ModelSpec& model) {
            const MLModel opened =
                ModelHub::openModels(folder, {model.fileName}, model.computeUnits, options.progressHandler)
                    .at(model.fileName);
            logger().info(
                fmt::format("Loaded {} with compute units: {}", model.fileName, nameOf(model.computeUnits)));
            return opened;
        });
        models.vocabulary = parseVocabulary(folder / versionInfo(options.version).vocabularyFile);
        if (models.encoder) { // its file may also have faster encoders for shorter sound: the ladder
            const ModelSpec encoder = encoderOf(options, models.configuration.computeUnits);
            models.encoderLadder =
                loadEncoderLadder(folder / encoder.fileName, encoder.computeUnits, *models.encoder);
            std::vector<std::string> lengths;
            for (const EncoderLadderFunction& shortEncoder : models.encoderLadder)
                lengths.push_back(platform::numbers::toText(shortEncoder.seconds, /*keepsPointZero=*/true) +
                                  " s");
            if (!lengths.empty()) logger().info(fmt::format("Encoder ladder: {}", fmt::join(lengths, ", ")));
        } else { // `tdtCtc110m`: the preprocessor includes the encoder, and there is a CTC head
            models.ctcHead = loadCtcHead(folder, request, models.configuration.computeUnits);
        }
        logger().info("Successfully loaded all ASR models with optimized compute units");
        return models;
    });
}

AsrModels AsrModels::loadLocal(const Path& folder, const Options& options) {
    const AsrModelVersionInfo& version = versionInfo(options.version);
    TokenPieces vocabulary = parseVocabulary(folder / version.vocabularyFile);
    for (int id = 0; id < version.blankId; ++id)
        if (!vocabulary.contains(id))
            throw AsrModelsError::loadingFailed(
                "Local vocabulary must contain every token before the blank ID");

    const bool lowPrecision = configurationOf(options).allowLowPrecisionAccumulationOnGPU;
    const auto open = [&](const ModelSpec& model) {
        const Path file = folder / model.fileName;
        if (!files::exists(file)) throw AsrModelsError::modelNotFound(model.fileName, file);
        return MLModel(file, {model.computeUnits, lowPrecision});
    };
    AsrModels models = assemble(options, open);
    if (files::exists(folder / names::ctcHeadFile))
        models.ctcHead = open({.label = "CTC head",
                               .fileName = names::ctcHeadFile,
                               .computeUnits = models.configuration.computeUnits});
    models.vocabulary = std::move(vocabulary);
    return models;
}

} // namespace vantor
