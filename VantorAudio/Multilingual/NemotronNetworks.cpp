#include "VantorAudio/Multilingual/NemotronNetworks.h"

#include "Platform/Models/ArrayConstraint.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Forms.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Multilingual/NemotronMultilingualStreamingConfig.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/ModelInputs.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

bool vantor::isVariableFalse(const std::string& name) {
    const std::string value = platform::text::lowercased(platform::environment::get(name).value_or(""));
    return value == "0" || value == "false" || value == "no";
}

namespace vantor::NemotronNetworkFiles {

using platform::MLComputeUnits;
using platform::Path;

namespace {

const char* stem(NemotronNetwork network) {
    switch (network) {
    case NemotronNetwork::encoder:
        return "encoder";
    case NemotronNetwork::decoder:
        return "decoder";
    case NemotronNetwork::joint:
        return "joint";
    case NemotronNetwork::decoderJointArgmax:
        return "decoder_joint_argmax";
    case NemotronNetwork::decoderJointNoEncProj:
        return "decoder_joint_noencproj";
    case NemotronNetwork::decoderJoint:
        return "decoder_joint";
    case NemotronNetwork::jointNoEncProjBatched:
        break;
    }
    return "joint_noencproj_batched";
}

/// Returns the size of the array's second dimension, if it is declared.
std::optional<std::int64_t>
secondDimension(const std::map<std::string, platform::MLFeatureDescription>& features,
                const std::string& name) {
    const auto* const array = platform::arrayConstraint(features, name);
    if (!array || array->shape.size() < 2 || array->shape[1] < 1) return std::nullopt;
    return array->shape[1];
}

} // namespace

std::string compiledName(NemotronNetwork network) { return std::string(stem(network)) + ".mlmodelc"; }
std::string packageName(NemotronNetwork network) { return std::string(stem(network)) + ".mlpackage"; }

std::optional<Path> find(const Path& folder, NemotronNetwork network) {
    return platform::MLModel::find(folder / stem(network));
}

Path locateModelBundle(const Path& folder, NemotronNetwork network, const AppLogger& logger) {
    const std::string compiled = compiledName(network), package = packageName(network);
    const auto found = find(folder, network);
    if (!found)
        throw ASRError::processingFailed(
            fmt::format("Could not find {} or {} in {}", compiled, package, folder.string()));
    if (found->filename() == compiled) return *found;
    logger.info("Compiling " + package + " to .mlmodelc (first run only)...");
    try {
        platform::MLModel::compileModel(*found, folder / compiled);
    } catch (const platform::FileError& error) {
        logger.warning(fmt::format("Could not cache compiled model next to .mlpackage ({}); using temp path.",
                                   error.what()));
        return *found; // despite the message, the package itself is loaded, not a temporary copy
    }
    return folder / compiled;
}

platform::MLModelConfiguration computeUnitOverride(const std::string& name,
                                                   const platform::MLModelConfiguration& base,
                                                   const AppLogger& logger) {
    static constexpr std::array<std::pair<const char*, MLComputeUnits>, 5> units{
        {{"CPU", MLComputeUnits::cpuOnly},
         {"CPU_ONLY", MLComputeUnits::cpuOnly},
         {"CPU_AND_GPU", MLComputeUnits::cpuAndGPU},
         {"ALL", MLComputeUnits::all},
         {"CPU_AND_NE", MLComputeUnits::cpuAndNeuralEngine}}};
    const auto setting = platform::environment::get(name);
    if (!setting) return base;
    const std::string value = platform::text::uppercased(*setting);
    const auto* found = std::ranges::find(units, value, [](const auto& unit) { return unit.first; });
    if (found == units.end()) {
        logger.warning("Unknown value for " + name + ": " + value + "; ignoring");
        return base;
    }
    logger.info(fmt::format("{}={} → MLComputeUnits.{}", name, value, int(found->second)));
    return {.computeUnits = found->second};
}

std::optional<platform::MLPredictionOptions> makePredictionOptions(const platform::MLModel& model) {
    // The next prediction reads these as its inputs, so it mustn't overwrite them with its outputs.
    static constexpr std::array loopbackOutputNames{"h_out",          "c_out",         "cache_channel_out",
                                                    "cache_time_out", "cache_len_out", "mel_cache_out"};
    platform::MLPredictionOptions options;
    for (const auto& [name, output] : model.modelDescription().outputDescriptionsByName) {
        const auto& constraint = output.multiArrayConstraint;
        if (std::ranges::count(loopbackOutputNames, name) || !constraint || constraint->shape.empty() ||
            std::ranges::any_of(constraint->shape, [](std::int64_t size) { return size < 1; }))
            continue;
        try {
            options.outputBackings.emplace(name,
                                           platform::MLMultiArray(constraint->shape, constraint->dataType));
        } catch (const platform::MLModelError&) { // the model then tries to allocate an array itself
        }
    }
    return options.outputBackings.empty() ? std::nullopt : std::optional(std::move(options));
}

std::optional<std::int64_t> framesPerBatch(const NemotronNetworks& networks) {
    const auto joint = networks.find(NemotronNetwork::jointNoEncProjBatched);
    if (joint == networks.end()) return std::nullopt;
    return secondDimension(joint->second.modelDescription().inputDescriptionsByName, "encoder_proj");
}

bool encoderIsStateful(const NemotronNetworks& networks) {
    const auto encoder = networks.find(NemotronNetwork::encoder);
    return encoder != networks.end() && !encoder->second.modelDescription().stateDescriptionsByName.empty();
}

void requireCompatible(const NemotronNetworks& networks, const NemotronMultilingualStreamingConfig& config) {
    using Shape = platform::MLMultiArray::Shape;
    using enum NemotronNetwork;
    const Shape frame{1, config.encoderDim, 1}, state{config.decoderLayers, 1, config.decoderHidden};
    // The output of `decoder` may be wider than its state.
    Shape prediction{1, config.decoderHidden, 1};
    if (const auto found = networks.find(decoder); found != networks.end())
        prediction[1] =
            secondDimension(found->second.modelDescription().outputDescriptionsByName, "decoder_out")
                .value_or(prediction[1]);
    const std::multimap<NemotronNetwork, std::pair<const char*, Shape>> inputs{
        {encoder, {"mel", {1, config.melFeatures, config.totalMelFrames}}},
        {encoder, {"prompt_id", {1}}},
        {decoder, {"token", {1, 1}}},
        {decoder, {"h_in", state}},
        {joint, {"encoder", frame}},
        {joint, {"decoder", prediction}},
        {decoderJointArgmax, {"token", {1, 1}}},
        {decoderJointArgmax, {"h_in", state}},
        {decoderJointArgmax, {"encoder", frame}},
        {decoderJointNoEncProj, {"token", {1, 1}}},
        {decoderJointNoEncProj, {"h_in", state}},
        {decoderJoint, {"token", {1, 1}}},
        {decoderJoint, {"h_in", state}},
        {decoderJoint, {"encoder", frame}},
        {jointNoEncProjBatched, {"decoder", prediction}}};
    for (const auto& [network, input] : inputs)
        if (const auto found = networks.find(network); found != networks.end())
            requireInput(found->second, compiledName(network), input.first, input.second);
    if (encoderIsStateful(networks)) return;
    requireInput(networks.at(encoder), compiledName(encoder), "cache_channel", config.cacheChannelShape);
    requireInput(networks.at(encoder), compiledName(encoder), "cache_time", config.cacheTimeShape);
}

bool canFindTokens(const NemotronNetworks& networks) {
    return networks.contains(NemotronNetwork::decoderJoint) ||
           networks.contains(NemotronNetwork::decoderJointNoEncProj) ||
           networks.contains(NemotronNetwork::decoderJointArgmax) ||
           (networks.contains(NemotronNetwork::decoder) && networks.contains(NemotronNetwork::joint));
}

bool lacksScores(const NemotronNetworks& networks) {
    NemotronNetworks withScores = networks;
    withScores.erase(NemotronNetwork::decoderJointArgmax);
    return canFindTokens(networks) && !canFindTokens(withScores);
}

} // namespace vantor::NemotronNetworkFiles
