#include "VantorAudio/Diarization/Sortformer/SortformerModels.h"

#include "Platform/System/Date.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Host.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Diarization/Sortformer/SortformerError.h"
#include "VantorAudio/Foundation/ANEMemory.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <fmt/format.h>

namespace vantor {

using platform::MLComputeUnits;
using platform::MLMultiArray;
using platform::clocks::steadySeconds;
using Case = SortformerError::Case;
namespace names = ModelNames::Sortformer;

namespace {

constexpr auto float32 = platform::MLMultiArrayDataType::float32,
               int32 = platform::MLMultiArrayDataType::int32;

const AppLogger& logger() {
    static const AppLogger instance("SortformerModels");
    return instance;
}

/// Returns the output "`name`_out", which older models call just `name`. Throws SortformerError with the text
/// `missing` if there is neither.
MLMultiArray outputOf(const platform::MLFeatureProvider& output, const std::string& name,
                      const char* missing) {
    for (const std::string& spelling : {name + "_out", name})
        if (const auto array = output.multiArray(spelling); array && array->count() > 0) return *array;
    throw SortformerError(Case::inferenceFailed, missing);
}

} // namespace

SortformerModels::SortformerModels(const SortformerConfig& config, platform::MLModel mainModel,
                                   double compilationDuration)
    : mainModel_(std::move(mainModel)),
      compilationDuration_(compilationDuration),
      preEncoderDims_(config.preEncoderDims),
      chunkArray_(
          ANEMemoryUtils::createAlignedArray({1, config.chunkMelFrames(), config.melFeatures}, float32)),
      chunkLengthArray_(ANEMemoryUtils::createAlignedArray({1}, int32)),
      fifoArray_(ANEMemoryUtils::createAlignedArray({1, config.fifoLen, config.preEncoderDims}, float32)),
      fifoLengthArray_(ANEMemoryUtils::createAlignedArray({1}, int32)),
      spkcacheArray_(
          ANEMemoryUtils::createAlignedArray({1, config.spkcacheLen, config.preEncoderDims}, float32)),
      spkcacheLengthArray_(ANEMemoryUtils::createAlignedArray({1}, int32)) {
    // The error message begins with "Failed to load Sortformer model: ".
    for (const char* name : {"chunk", "fifo", "spkcache"})
        if (!mainModel_.modelDescription().inputDescriptionsByName.contains(name))
            throw SortformerError(Case::modelLoadFailed, fmt::format("it takes no \"{}\"", name));
}

SortformerModels SortformerModels::load(const SortformerConfig& config, const platform::Path& mainModelPath,
                                        std::optional<MLComputeUnits> computeUnits) {
    logger().info("Loading Sortformer models from local paths (combined pipeline mode)");
    logger().info("Compiling main model...");
    const double start = steadySeconds();
    const MLComputeUnits units = computeUnits.value_or(recommendedComputeUnits(config));
    platform::MLModel model(mainModelPath, MLModelConfigurationUtils::defaultConfiguration(units));
    const double duration = steadySeconds() - start;
    logger().info(fmt::format("Loaded main Sortformer model (computeUnits={})", int(units)));
    logger().info(fmt::format("Models loaded in {:.2f}s", duration));
    return {config, std::move(model), duration};
}

SortformerModels SortformerModels::loadFromHuggingFace(const SortformerConfig& config,
                                                       const std::optional<platform::Path>& cacheDirectory,
                                                       std::optional<MLComputeUnits> computeUnits,
                                                       const ProgressHandler& progressHandler) {
    logger().info("Loading Sortformer models from HuggingFace...");
    const double start = steadySeconds();
    const auto file = names::bundle(config);
    if (!file) throw SortformerError(Case::modelLoadFailed, "Unsupported Sortformer configuration");
    logger().info("Downloading Sortformer models from HuggingFace from bundle: " + *file + "...");
    ModelHub::Request request{.repo = Repo::sortformer, .variant = file, .progressHandler = progressHandler};
    if (cacheDirectory) request.directory = *cacheDirectory;
    const auto models =
        ModelHub::loadModels(request, {*file}, computeUnits.value_or(recommendedComputeUnits(config)));
    const double duration = steadySeconds() - start;
    logger().info(fmt::format("Sortformer models loaded from HuggingFace in {:.2f}s", duration));
    return {config, models.at(*file), duration};
}

MLComputeUnits SortformerModels::recommendedComputeUnits(const SortformerConfig& config) {
    using names::Variant;
    const bool isLarge =
        config.modelVariant == Variant::highContextV2 || config.modelVariant == Variant::highContextV2_1;
    const double gigabytes = double(platform::host::physicalMemory()) / (1 << 30);
    if (!isLarge || config.precision != names::ModelPrecision::fp16 || gigabytes >= 8)
        return MLComputeUnits::all;
    logger().warning(fmt::format(
        "Loading large fp16 {} head on a {:.1f}GB device with .cpuOnly to avoid the multi-minute ANE compile "
        "hang. Use SortformerConfig.precision = .palettized for an ANE-friendly ~330MB build, or pass "
        "computeUnits explicitly to override.",
        config.modelVariant == Variant::highContextV2 ? "highContextV2" : "highContextV2_1", gigabytes));
    return MLComputeUnits::cpuOnly;
}

platform::MLModelConfiguration SortformerModels::defaultConfiguration() {
    const bool isAutomatedBuild = platform::environment::get("CI").has_value(); // may lack a GPU
    return MLModelConfigurationUtils::defaultConfiguration(
        isAutomatedBuild ? MLComputeUnits::cpuAndNeuralEngine : MLComputeUnits::all);
}

std::optional<SortformerModels::EmbeddedConfig> SortformerModels::embeddedConfig() const {
    const auto& metadata = mainModel_.modelDescription().creatorDefinedMetadata;
    EmbeddedConfig config;
    for (const auto& [key, value] : {std::pair{"chunk_len", &config.chunkLen},
                                     {"chunk_left_context", &config.chunkLeftContext},
                                     {"chunk_right_context", &config.chunkRightContext},
                                     {"fifo_len", &config.fifoLen},
                                     {"spkcache_len", &config.spkcacheLen}}) {
        const auto text = metadata.find(key);
        const auto number = text == metadata.end()
                                ? std::nullopt
                                : platform::numbers::parseInteger(text->second, /*allowPlus=*/true);
        if (!number) return std::nullopt;
        *value = *number;
    }
    return config;
}

SortformerModels::MainModelOutput SortformerModels::runMainModel(std::span<const float> chunk,
                                                                 std::int64_t chunkLength,
                                                                 const SpeakerMemory& memory) const {
    ANEMemoryUtils::optimizedCopy(chunk, chunkArray_, /*offset=*/0, /*pad=*/true);
    ANEMemoryUtils::optimizedCopy(memory.fifo, fifoArray_, /*offset=*/0, /*pad=*/true);
    ANEMemoryUtils::optimizedCopy(memory.spkcache, spkcacheArray_, /*offset=*/0, /*pad=*/true);
    *chunkLengthArray_.data<std::int32_t>() = std::int32_t(chunkLength);
    *fifoLengthArray_.data<std::int32_t>() = std::int32_t(memory.fifoLength);
    *spkcacheLengthArray_.data<std::int32_t>() = std::int32_t(memory.spkcacheLength);
    const auto output = mainModel_.prediction(
        platform::MLDictionaryFeatureProvider({{"chunk", chunkArray_},
                                               {"chunk_lengths", chunkLengthArray_},
                                               {"fifo", fifoArray_},
                                               {"fifo_lengths", fifoLengthArray_},
                                               {"spkcache", spkcacheArray_},
                                               {"spkcache_lengths", spkcacheLengthArray_}}));

    MainModelOutput result;
    result.predictions =
        outputOf(*output, "speaker_preds", "Missing speaker_preds or speaker_preds_out").toFloats();
    const std::int64_t frames = outputOf(*output, "chunk_pre_encoder_lengths",
                                         "Missing chunk_pre_encoder_lengths or chunk_pre_encoder_lengths_out")
                                    .toInts()
                                    .front();
    result.chunkEmbeddings =
        outputOf(*output, "chunk_pre_encoder_embs", "Missing chunk_pre_encoder_embs_out").toFloats();
    if (frames < 0 || frames > std::ssize(result.chunkEmbeddings) / preEncoderDims_)
        throw SortformerError(Case::invalidState,
                              fmt::format("only {} embeddings for {} frames",
                                          std::ssize(result.chunkEmbeddings) / preEncoderDims_, frames));
    result.chunkEmbeddings.resize(std::size_t(frames * preEncoderDims_));
    return result;
}

} // namespace vantor
