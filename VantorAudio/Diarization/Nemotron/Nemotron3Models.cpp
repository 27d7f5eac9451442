#include "VantorAudio/Diarization/Nemotron/Nemotron3Models.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/ANEMemory.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <fmt/format.h>

#include <bit>
#include <cstring>

namespace vantor {

namespace files = platform::files;
namespace names = ModelNames::Nemotron3;
using platform::MLMultiArray;
using platform::Path;
using platform::clocks::steadySeconds;
using Case = Nemotron3Error::Case;

namespace {

/// The network's first stage is a projection: a matrix that turns eight mel frames into an encoder frame. It
/// has a row for each of their values.
constexpr std::int64_t projectionRows = 8 * 128;

const AppLogger& logger() {
    static const AppLogger instance("Nemotron3Models");
    return instance;
}

/// Returns an empty list if the file can't be read.
std::vector<float> readFloats(const Path& file) try {
    static_assert(std::endian::native == std::endian::little);
    const std::string bytes = files::read(file);
    std::vector<float> values(bytes.size() / sizeof(float));
    if (!values.empty()) std::memcpy(values.data(), bytes.data(), values.size() * sizeof(float));
    return values;
} catch (const platform::FileError&) {
    return {};
}

Nemotron3Error invalidProjection(const std::string& suffix = "") {
    return {Case::modelLoadFailed,
            "Split-graph mode requires pre_encode_proj_t.bin ([1024,512] fp32)" + suffix};
}

std::optional<std::string> releaseOf(const Path& folder) {
    const auto text = files::readIfPresent(folder / names::weightsVersionFile);
    if (!text) return std::nullopt;
    return std::string(platform::text::trimmed(*text, platform::text::Space::blanksAndBreaks));
}

} // namespace

Nemotron3Models::Nemotron3Models(const Nemotron3Config& config, platform::MLModel model,
                                 std::vector<float> silenceEmbedding, std::vector<float> preEncodeProjection,
                                 double compilationDuration)
    : config_(config),
      model_(std::move(model)),
      silenceEmbedding_(std::move(silenceEmbedding)),
      preEncodeProjection_(std::move(preEncodeProjection)),
      compilationDuration_(compilationDuration) {
    if (std::ssize(silenceEmbedding_) != config.preEncoderDims)
        throw Nemotron3Error(Case::modelLoadFailed,
                             fmt::format("{} has {} floats, expected {}", names::silenceEmbeddingFile,
                                         silenceEmbedding_.size(), config.preEncoderDims));
    if (config.splitGraph && std::ssize(preEncodeProjection_) != projectionRows * config.preEncoderDims)
        throw invalidProjection();

    using platform::MLMultiArrayDataType;
    const std::int64_t dims = config.preEncoderDims, packed = config.packedFrames();
    // The error messages below begin with "Failed to load Nemotron 3 diarization model: ".
    const auto addInput = [&](const char* name, const MLMultiArray::Shape& shape,
                              MLMultiArrayDataType type = MLMultiArrayDataType::float32) {
        if (!model_.modelDescription().inputDescriptionsByName.contains(name))
            throw Nemotron3Error(Case::modelLoadFailed, fmt::format("it takes no \"{}\"", name));
        inputs_.emplace(name, ANEMemoryUtils::createAlignedArray(shape, type));
    };
    if (config.splitGraph) { // see fillInputsOfSplitNetwork
        addInput("packed", {1, packed, dims});
        addInput("attn_bias", {1, 1, 1, packed});
        addInput("output_mask", {1, packed, 1});
    } else {
        addInput("chunk", {1, config.chunkMelFrames(), config.melFeatures});
        addInput("spkcache", {1, config.spkcacheLen, dims});
        addInput("fifo", {1, config.fifoLen, dims});
        for (const char* name : {"chunk_lengths", "spkcache_lengths", "fifo_lengths"})
            addInput(name, {1}, MLMultiArrayDataType::int32);
    }

    const auto addOutput = [&](const char* name, const MLMultiArray::Shape& shape) {
        const auto& outputs = model_.modelDescription().outputDescriptionsByName;
        const auto output = outputs.find(name);
        if (output == outputs.end())
            throw Nemotron3Error(Case::modelLoadFailed, fmt::format("it gives no \"{}\"", name));
        const auto& constraint = output->second.multiArrayConstraint;
        predictionOptions_.outputBackings.emplace(
            name, MLMultiArray(shape, constraint ? constraint->dataType : MLMultiArrayDataType::float16));
    };
    addOutput("speaker_preds", {1, packed, config.numSpeakers});
    addOutput("speaker_preds_10ms", {1, packed * config.upsampleFactor, config.numSpeakers});
    if (!config.splitGraph) addOutput("chunk_pre_encode_embs", {1, config.chunkEncFrames(), dims});
}

Nemotron3Models Nemotron3Models::load(const Nemotron3Config& config, const Path& directory,
                                      platform::MLComputeUnits computeUnits) {
    return load(config, directory / config.modelFileName, directory, computeUnits);
}

Nemotron3Models Nemotron3Models::load(const Nemotron3Config& config, const Path& model, const Path& folder,
                                      platform::MLComputeUnits computeUnits) {
    const double start = steadySeconds();
    const auto location = platform::MLModel::find(model);
    if (!location)
        throw Nemotron3Error(Case::modelLoadFailed,
                             fmt::format("Neither {} nor its .mlpackage found at {}", config.modelFileName,
                                         model.parent_path().string()));
    platform::MLModel network(*location, MLModelConfigurationUtils::defaultConfiguration(computeUnits));
    std::vector<float> silence = readFloats(folder / names::silenceEmbeddingFile), projection;
    if (silence.empty())
        throw Nemotron3Error(Case::modelLoadFailed,
                             fmt::format("Missing {} in {}", names::silenceEmbeddingFile, folder.string()));
    if (config.splitGraph) {
        projection = readFloats(folder / names::preEncodeProjectionFile);
        if (std::ssize(projection) != projectionRows * config.preEncoderDims)
            throw invalidProjection(" in " + folder.string());
    }
    const double duration = steadySeconds() - start;
    logger().info(fmt::format("Loaded Nemotron 3 diarization model in {:.2f}s", duration));
    return {config, std::move(network), std::move(silence), std::move(projection), duration};
}

Nemotron3Models Nemotron3Models::loadFromHuggingFace(const Nemotron3Config& config,
                                                     const std::optional<Path>& cacheDirectory,
                                                     platform::MLComputeUnits computeUnits,
                                                     const ProgressHandler& progressHandler) {
    const std::string model = config.hubSubdirectory() + "/" + config.modelFileName;
    ModelHub::Request request{
        .repo = Repo::nemotron3Diarization, .variant = model, .progressHandler = progressHandler};
    if (cacheDirectory) request.directory = *cacheDirectory;
    ModelHub::Names wanted{model, names::silenceEmbeddingFile};
    if (config.splitGraph) wanted.insert(names::preEncodeProjectionFile);

    const auto existing = ModelHub::findFiles(request, wanted);
    const auto release = existing ? releaseOf(*existing) : std::nullopt;
    if (!ModelHub::offlineMode() && release != names::weightsVersion) {
        if (existing)
            logger().info(fmt::format("Cached Nemotron 3 models are from {}; replacing with {}.",
                                      release.value_or("an earlier release"), names::weightsVersion));
        else
            logger().info("Downloading " + model + " from " + repoInfo(request.repo).remotePath + "...");
        try {
            const Path updated = ModelHub::update(request, wanted);
            files::write(updated / names::weightsVersionFile, std::string(names::weightsVersion) + "\n");
        } catch (const platform::CancellationError&) {
            throw;
        } catch (const std::exception& error) {
            if (!existing) throw;
            logger().warning(fmt::format("Update failed; using the cached models. {}", error.what()));
        }
    }
    return ModelHub::loadWithRecovery(request, wanted, [&](const Path& folder) {
        return load(config, folder / model, folder, computeUnits);
    });
}

void Nemotron3Models::fillInputsOfWholeNetwork(std::span<const float> chunk, std::int64_t melFrames,
                                               const SpeakerMemory& memory) const {
    const auto fill = [&](const std::string& name, std::span<const float> values, std::int64_t length) {
        ANEMemoryUtils::optimizedCopy(values, *inputs_.at(name).multiArrayValue(), /*offset=*/0,
                                      /*pad=*/true);
        inputs_.at(name + "_lengths").multiArrayValue()->set(0, double(length));
    };
    fill("chunk", chunk, melFrames);
    fill("spkcache", memory.spkcache, memory.spkcacheLength);
    fill("fifo", memory.fifo, memory.fifoLength);
}

void Nemotron3Models::fillInputsOfSplitNetwork(std::span<const float> chunkEmbeddings,
                                               std::int64_t encoderFrames,
                                               const SpeakerMemory& memory) const {
    std::vector<float> packed(memory.spkcache);
    packed.insert(packed.end(), memory.fifo.begin(), memory.fifo.end());
    const auto valid = chunkEmbeddings.first(std::size_t(encoderFrames * config_.preEncoderDims));
    packed.insert(packed.end(), valid.begin(), valid.end());
    const std::int64_t frames = memory.spkcacheLength + memory.fifoLength + encoderFrames;
    // The network adds the bias to its attention scores. A large negative one makes it ignore a frame, here
    // the padding after the valid frames.
    std::vector<float> mask(std::size_t(frames), 1), bias(std::size_t(config_.packedFrames()), -30000);
    std::fill_n(bias.begin(), frames, 0.0f);
    for (const auto& [name, values] :
         {std::pair("packed", &packed), {"output_mask", &mask}, {"attn_bias", &bias}})
        ANEMemoryUtils::optimizedCopy(*values, *inputs_.at(name).multiArrayValue(), /*offset=*/0,
                                      /*pad=*/true);
}

/// Computes the network's first stage: multiplies each group of eight mel frames by the projection matrix,
/// which gives an encoder frame.
std::vector<float> Nemotron3Models::runFirstStage(std::span<const float> chunk) const {
    const auto dims = std::size_t(config_.preEncoderDims), frames = std::size_t(config_.chunkEncFrames());
    std::vector<float> embeddings(frames * dims);
    for (std::size_t i = 0; i < chunk.size(); ++i) {
        const std::size_t encoderFrame = i / projectionRows, matrixRow = i % projectionRows;
        platform::addScaled(std::span(embeddings).subspan(encoderFrame * dims, dims), chunk[i],
                            std::span(preEncodeProjection_).subspan(matrixRow * dims, dims));
    }
    return embeddings;
}

platform::MLModel::Features Nemotron3Models::predict() {
    const platform::MLDictionaryFeatureProvider provider(inputs_);
    try {
        return model_.prediction(provider, predictionOptions_);
    } catch (const platform::MLModelError& error) {
        if (predictionOptions_.outputBackings.empty()) throw;
        // Backings are arrays that the caller provides for the outputs, to save copies.
        logger().warning(fmt::format("Output backings rejected ({}); retrying without them", error.what()));
        predictionOptions_.outputBackings.clear();
        return model_.prediction(provider, predictionOptions_);
    }
}

Nemotron3Models::Output Nemotron3Models::run(std::span<const float> chunk, std::int64_t melFrames,
                                             const SpeakerMemory& memory) {
    Output output;
    output.chunkLength = (melFrames + config_.subsamplingFactor - 1) / config_.subsamplingFactor;
    if (melFrames < 0 || output.chunkLength > config_.chunkEncFrames() ||
        std::ssize(chunk) != melFrames * config_.melFeatures)
        throw Nemotron3Error(Case::invalidState, fmt::format("got {} features for a chunk of {} mel frames",
                                                             chunk.size(), melFrames));
    const double start = steadySeconds();
    if (config_.splitGraph) {
        output.chunkEmbeddings = runFirstStage(chunk);
        fillInputsOfSplitNetwork(output.chunkEmbeddings, output.chunkLength, memory);
    } else {
        fillInputsOfWholeNetwork(chunk, melFrames, memory);
    }
    const double predictionStart = steadySeconds();
    const auto result = predict();
    const double predictionEnd = steadySeconds();
    const auto read = [&](const char* name) {
        const auto array = result->multiArray(name);
        if (!array) throw Nemotron3Error(Case::inferenceFailed, fmt::format("Missing {} output", name));
        return array->toFloats();
    };
    output.predictions = read("speaker_preds");
    output.highResPredictions = read("speaker_preds_10ms");
    if (!config_.splitGraph) // otherwise, they were computed above
        output.chunkEmbeddings = read("chunk_pre_encode_embs");
    output.inputPrepSeconds = predictionStart - start;
    output.predictSeconds = predictionEnd - predictionStart;
    output.readbackSeconds = steadySeconds() - predictionEnd;
    return output;
}

} // namespace vantor
