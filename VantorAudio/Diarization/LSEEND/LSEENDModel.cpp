#include "VantorAudio/Diarization/LSEEND/LSEENDModel.h"

#include "Platform/Json/Json.h"
#include "VantorAudio/Foundation/ANEMemory.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>

namespace vantor {

using platform::Json;
using platform::MLMultiArray;
using Case = LSEENDError::Case;
constexpr auto float32 = platform::MLMultiArrayDataType::float32;

namespace {

/// All of a model's settings except the frame duration, with their minimum values.
constexpr struct {
    const char* key;
    std::int64_t LSEENDMetadata::*size;
    std::int64_t minimum;
} sizes[] = {{"chunkSize", &LSEENDMetadata::chunkSize, 1},
             {"maxSpeakers", &LSEENDMetadata::maxSpeakers, 1}, // in the output
             {"sampleRate", &LSEENDMetadata::sampleRate, 1},
             {"maxNspks", &LSEENDMetadata::maxNspks, 1}, // in the decoder's state
             {"hopLength", &LSEENDMetadata::hopLength, 1},
             {"winLength", &LSEENDMetadata::winLength, 1},
             {"nMels", &LSEENDMetadata::nMels, 1},
             {"contextSize", &LSEENDMetadata::contextSize, 0},
             {"subsampling", &LSEENDMetadata::subsampling, 1},
             {"convDelay", &LSEENDMetadata::convDelay, 0},
             {"nUnits", &LSEENDMetadata::nUnits, 1},
             {"nHeads", &LSEENDMetadata::nHeads, 1},
             {"encNLayers", &LSEENDMetadata::encNLayers, 1},
             {"decNLayers", &LSEENDMetadata::decNLayers, 1},
             {"convKernelSize", &LSEENDMetadata::convKernelSize, 1}};

/// "chunk_size" becomes "chunkSize".
std::string camelCase(const std::string& key) {
    std::string result;
    bool isStart = false;
    for (char c : key) {
        if (c != '_') result += isStart && c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c;
        isStart = c == '_' && !result.empty();
    }
    return result;
}

LSEENDMetadata readMetadata(const platform::MLModel& model) {
    const auto& description = model.modelDescription();
    const auto config = description.creatorDefinedMetadata.find("config");
    if (config == description.creatorDefinedMetadata.end())
        throw LSEENDError(Case::initializationFailed, "No `config` found in model metadata");
    const auto need = [](const auto& descriptions, const std::string& name) {
        if (!descriptions.contains(name))
            throw LSEENDError(Case::initializationFailed, "The model has no input/output \"" + name + "\"");
    };
    for (const char* name : {"features", "valid_mask"}) need(description.inputDescriptionsByName, name);
    need(description.outputDescriptionsByName, "probs");
    for (const std::string name : LSEENDState::names) {
        need(description.inputDescriptionsByName, name);
        need(description.outputDescriptionsByName, name + "_new");
    }
    return LSEENDMetadata::fromJson(Json::parse(config->second));
}

} // namespace

std::int64_t LSEENDMetadata::nFFT() const {
    return winLength < 1 ? 0 : std::int64_t(std::bit_ceil(std::uint64_t(winLength)));
}

LSEENDMetadata LSEENDMetadata::fromJson(const Json& json) {
    Json fields = Json::object({});
    if (const auto* members = json.object())
        for (const auto& [key, value] : *members) fields.set(camelCase(key), value);
    const platform::JsonRecord record(fields);
    LSEENDMetadata metadata;
    metadata.frameDurationSeconds = record.required<float>("frameDurationSeconds");
    for (const auto& [key, size, minimum] : sizes) {
        constexpr std::int64_t maximum = 1'000'000; // so that a product of three sizes fits into 64 bits
        const auto value = record.required<std::int64_t>(key);
        if (value < minimum || value > maximum)
            throw LSEENDError(Case::initializationFailed,
                              fmt::format("Invalid {} in model metadata: {}", key, value));
        metadata.*size = value;
    }
    // Each sample must be part of a spectrum, and each feature frame must contribute to an output frame.
    const bool hasGaps =
        metadata.hopLength > metadata.nFFT() || metadata.subsampling > 2 * metadata.contextSize + 1;
    if (hasGaps || !(metadata.frameDurationSeconds > 0) || !std::isfinite(metadata.frameDurationSeconds))
        throw LSEENDError(Case::initializationFailed, "The model metadata has inconsistent sizes");
    return metadata;
}

Json LSEENDMetadata::toJson() const {
    Json json = Json::object({{"frameDurationSeconds", frameDurationSeconds}});
    for (const auto& [key, size, minimum] : sizes) json.set(key, this->*size);
    return json;
}

LSEENDState::LSEENDState(const LSEENDMetadata& metadata) {
    const std::int64_t head = metadata.headDim();
    const MLMultiArray::Shape shapes[] = {
        {metadata.encNLayers, 1, metadata.nHeads, head, head},                 // enc_kv
        {metadata.encNLayers, 1},                                              // enc_scale
        {metadata.encNLayers, 1, metadata.convKernelSize, metadata.nUnits},    // enc_conv_cache
        {1, metadata.nUnits, 2 * metadata.convDelay},                          // cnn_window
        {metadata.decNLayers, metadata.maxNspks, metadata.nHeads, head, head}, // dec_kv
        {metadata.decNLayers, 1}};                                             // dec_scale
    static_assert(std::size(shapes) == names.size());
    for (const auto& shape : shapes) arrays_.push_back(ANEMemoryUtils::createAlignedArray(shape, float32));
}

LSEENDState LSEENDState::copy() const {
    LSEENDState result;
    for (const MLMultiArray& array : arrays_)
        result.arrays_.push_back(ANEMemoryUtils::createAlignedArray(array.shape(), float32));
    copyTo(result);
    return result;
}

void LSEENDState::copyTo(LSEENDState& other) const {
    for (std::size_t i = 0; i < arrays_.size(); ++i) other.arrays_[i].copyFrom(arrays_[i]);
}

void LSEENDState::reset() {
    for (const MLMultiArray& array : arrays_) array.fill(0);
}

LSEENDInput::LSEENDInput(const LSEENDMetadata& metadata)
    : state_(metadata),
      melFeatures_({1, metadata.melFrames(), metadata.nMels}, float32),
      decoderMask_({metadata.chunkSize}, float32),
      outputProbs_(
          ANEMemoryUtils::createAlignedArray({1, metadata.chunkSize, metadata.maxSpeakers}, float32)) {
    options_.outputBackings.emplace("probs", outputProbs_);
    letModelUpdateState();
}

void LSEENDInput::setState(LSEENDState state) {
    state_ = std::move(state);
    letModelUpdateState();
}

void LSEENDInput::letModelUpdateState() {
    for (std::size_t i = 0; i < LSEENDState::names.size(); ++i)
        options_.outputBackings.insert_or_assign(std::string(LSEENDState::names[i]) + "_new",
                                                 state_.array(i));
}

void LSEENDInput::loadInputs(std::span<const float> melFeatures, std::span<const float> decoderMask,
                             std::optional<std::int64_t> warmup) {
    const auto check = [](std::span<const float> values, const MLMultiArray& array) {
        if (std::ssize(values) != array.count())
            throw LSEENDError(Case::invalidInputSize, fmt::format("Input size mismatch: new={} expected={}",
                                                                  values.size(), array.count()));
    };
    check(decoderMask, decoderMask_);
    check(melFeatures, melFeatures_);
    std::copy(decoderMask.begin(), decoderMask.end(), decoderMask_.data<float>());
    std::copy(melFeatures.begin(), melFeatures.end(), melFeatures_.data<float>());
    const std::int64_t framesWithoutOutput = std::count(decoderMask.begin(), decoderMask.end(), 0.0f);
    warmupFrames = warmup.value_or(framesWithoutOutput);
}

std::set<std::string> LSEENDInput::featureNames() const {
    std::set<std::string> names(LSEENDState::names.begin(), LSEENDState::names.end());
    names.insert({"features", "valid_mask"});
    return names;
}

std::optional<platform::MLFeatureValue> LSEENDInput::featureValue(const std::string& name) const {
    if (name == "features") return melFeatures_;
    if (name == "valid_mask") return decoderMask_;
    const auto found = std::find(LSEENDState::names.begin(), LSEENDState::names.end(), name);
    if (found == LSEENDState::names.end()) return std::nullopt;
    return state_.array(std::size_t(found - LSEENDState::names.begin()));
}

LSEENDModel::LSEENDModel(platform::MLModel model)
    : model_(std::move(model)), metadata_(readMetadata(model_)) {}

LSEENDModel::LSEENDModel(const platform::Path& model, platform::MLComputeUnits computeUnits)
    : LSEENDModel(platform::MLModel(model, MLModelConfigurationUtils::defaultConfiguration(computeUnits))) {}

std::shared_ptr<const LSEENDModel> LSEENDModel::load(ModelNames::LSEEND::Variant variant,
                                                     ModelNames::LSEEND::StepSize stepSize,
                                                     const std::optional<platform::Path>& cacheDirectory,
                                                     platform::MLComputeUnits computeUnits,
                                                     const ProgressHandler& progressHandler) {
    const Repo repo = ModelNames::LSEEND::repo(variant);
    const auto& folderOnHub = repoInfo(repo).subPath;
    const std::string model =
        (folderOnHub ? *folderOnHub + "/" : "") + ModelNames::LSEEND::fileName(variant, stepSize);
    // The repository has several models. Each is a folder, so request only this one.
    ModelHub::Request request{.repo = repo, .progressHandler = progressHandler, .subdirectory = model};
    if (cacheDirectory) request.directory = *cacheDirectory;
    if (!ModelHub::findFiles(request))
        AppLogger("LS-EEND Model")
            .info("Models not found in cache at " + request.directory.string() + "; downloading " + model +
                  "…");
    return ModelHub::loadWithRecovery(request, {}, [&](const platform::Path& folder) {
        return std::make_shared<const LSEENDModel>(folder / model, computeUnits);
    });
}

std::vector<float> LSEENDModel::predict(const LSEENDInput& input) const {
    const auto output = model_.prediction(input, input.predictionOptions());
    const auto outputNames = output->featureNames();
    for (const auto& [name, array] : input.predictionOptions().outputBackings)
        if (!outputNames.contains(name))
            throw LSEENDError(Case::inferenceFailed, "The model produced no \"" + name + "\"");
    // The network has written the probabilities to the array that `input` provides.
    std::vector<float> probabilities = input.outputProbs().toFloats();
    const std::int64_t dropped = std::clamp<std::int64_t>(input.warmupFrames, 0, metadata_.chunkSize);
    probabilities.erase(probabilities.begin(), probabilities.begin() + dropped * metadata_.maxSpeakers);
    return probabilities;
}

} // namespace vantor
