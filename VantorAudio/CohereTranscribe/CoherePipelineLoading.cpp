#include "Platform/Json/Json.h"
#include "Platform/Models/ArrayConstraint.h"
#include "Platform/System/Files.h"
#include "VantorAudio/CohereTranscribe/CoherePipeline.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

namespace vantor {

namespace names = ModelNames::CohereTranscribe;
using platform::MLComputeUnits;
using platform::MLMultiArrayConstraint;
using platform::Path;
using Case = CohereAsrError::Case;

namespace {

constexpr auto keyCache = "k_cache_0"; ///< a part of the KV cache, which is an input of the decoder

const char* nameOf(CoherePipeline::DecoderVariant variant) {
    static constexpr std::array variants{"v3", "v2", "v1"};
    return variants.at(std::size_t(variant));
}

const char* describe(MLComputeUnits units) {
    switch (units) {
    case MLComputeUnits::cpuOnly:
        return "cpu-only";
    case MLComputeUnits::cpuAndGPU:
        return "cpu-gpu";
    case MLComputeUnits::all:
        return "all";
    case MLComputeUnits::cpuAndNeuralEngine:
        return "cpu-ane";
    }
    return "unknown";
}

const MLMultiArrayConstraint* arrayInput(const platform::MLModel& model, const char* name) {
    return platform::arrayConstraint(model.modelDescription().inputDescriptionsByName, name);
}

/// Returns the greatest size that the array's dimension may have, or its default size if there is no limit.
std::int64_t maxExtent(const MLMultiArrayConstraint& constraint, std::size_t dimension) {
    std::int64_t greatest = 0;
    for (const auto& shape : constraint.enumeratedShapes)
        if (dimension < shape.size()) greatest = std::max(greatest, shape[dimension]);
    if (greatest > 0) return greatest;
    if (dimension < constraint.sizeRanges.size() && constraint.sizeRanges[dimension].upperBound >= 0)
        return constraint.sizeRanges[dimension].upperBound;
    return dimension < constraint.shape.size() ? constraint.shape[dimension] : 0;
}

TokenPieces loadVocabulary(const Path& folder) {
    using platform::Json;
    const Json json = Json::parse(platform::files::read(folder / names::vocab), Json::RepeatedKeys::allowed);
    auto pieces = tokenPiecesFromObject(json);
    if (!pieces) throw CohereAsrError(Case::modelNotFound, "Invalid vocab.json format");
    return *std::move(pieces);
}

} // namespace

std::string CoherePipeline::compiledFileName(DecoderVariant variant) {
    static constexpr std::array files{names::decoderCacheExternalV3File, names::decoderCacheExternalV2File,
                                      names::decoderCacheExternalFile};
    return files.at(std::size_t(variant));
}

std::int64_t CoherePipeline::probeCacheLength(const platform::MLModel& decoder, DecoderVariant variant,
                                              const Path& path) {
    const MLMultiArrayConstraint* const cache = arrayInput(decoder, keyCache);
    const auto fail = [&](const std::string& problem) {
        throw CohereAsrError(Case::decodingFailed, "Decoder at " + path.string() + problem);
    };
    // "Cache-external" means that the decoder gets its KV cache as inputs.
    if (!cache || cache->shape.size() != 4) fail(" is not cache-external (missing rank-4 k_cache_0).");
    const std::int64_t length = maxExtent(*cache, 2);
    if (length < 1) fail(fmt::format(" declares an empty KV cache (k_cache_0 shape {}).", cache->shape));
    if (!usesStaticSelfMask(variant)) return length;
    const MLMultiArrayConstraint* const mask = arrayInput(decoder, "attention_mask");
    if (!mask || mask->shape.empty() || maxExtent(*mask, mask->shape.size() - 1) != length)
        fail(fmt::format(": static attention_mask length does not match the {}-slot KV cache (variant {}).",
                         length, nameOf(variant)));
    return length;
}

CoherePipeline::LoadedModels CoherePipeline::loadModels(const Path& encoderDir, const Path& decoderDir,
                                                        const Path& vocabDir, const LoadOptions& options) {
    const AppLogger logger("CoherePipeline");
    const MLComputeUnits shared = options.computeUnits.value_or(MLComputeUnits::cpuAndNeuralEngine);
    const char* const variant = nameOf(options.decoderVariant);
    const Path encoderFile = encoderDir / names::encoderFile,
               decoderFile = decoderDir / compiledFileName(options.decoderVariant);
    if (!platform::files::exists(decoderFile))
        throw CohereAsrError(Case::modelNotFound, fmt::format("Decoder not found at {} (variant: {}).",
                                                              decoderFile.string(), variant));
    const auto open = [&](const char* what, const Path& file, MLComputeUnits units) {
        logger.info(fmt::format("Loading {} from {} ({})", what, file.string(), describe(units)));
        return platform::MLModel(file, {units});
    };
    const MLComputeUnits encoderUnits = options.encoderComputeUnits.value_or(shared),
                         decoderUnits = options.decoderComputeUnits.value_or(shared);
    LoadedModels models{.encoder = open("encoder", encoderFile, encoderUnits),
                        .decoder = open("decoder", decoderFile, decoderUnits),
                        .decoderVariant = options.decoderVariant,
                        .encoderComputeUnits = encoderUnits,
                        .decoderComputeUnits = decoderUnits};
    models.cacheLength = probeCacheLength(models.decoder, options.decoderVariant, decoderFile);
    models.cacheDataType = arrayInput(models.decoder, keyCache)->dataType;
    logger.info(fmt::format("Decoder {}: {}-slot KV cache", variant, models.cacheLength));
    models.vocabulary = loadVocabulary(vocabDir);
    logger.info(fmt::format("Loaded vocabulary with {} tokens", models.vocabulary.size()));
    return models;
}

} // namespace vantor
