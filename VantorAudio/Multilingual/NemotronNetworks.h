#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace vantor {

class AppLogger;
struct NemotronMultilingualStreamingConfig;

/// The networks that a multilingual model folder may have, in loading order.
///
/// The encoder turns a chunk of sound into frames. The others find the tokens in the frames: `decoder`
/// together with `joint`, or a fused network that does the work of both. Some encoders also return projected
/// frames, which spares the other networks that step.
enum class NemotronNetwork {
    encoder,
    decoder,
    joint,
    decoderJointArgmax,    ///< fused; returns only the token, no scores
    decoderJointNoEncProj, ///< fused; takes projected frames
    decoderJoint,          ///< fused
    jointNoEncProjBatched, ///< takes several projected frames at once
};
using NemotronNetworks = std::map<NemotronNetwork, platform::MLModel>;

namespace NemotronNetworkFiles {

std::string compiledName(NemotronNetwork network);
std::string packageName(NemotronNetwork network);
/// Returns the network's file, if there is one. Prefers the compiled model to the package.
std::optional<platform::Path> find(const platform::Path& folder, NemotronNetwork network);
/// Returns the path of the compiled model. If there is only a package, compiles it and saves the result next
/// to it. If it can't be saved, returns the package.
///
/// Throws ASRError `processingFailed` if there is neither, and platform::MLModelError.
platform::Path locateModelBundle(const platform::Path& folder, NemotronNetwork network,
                                 const AppLogger& logger);

/// Returns `base`, unless the environment variable `name` selects other compute units. Its values are "CPU"
/// or "CPU_ONLY", "CPU_AND_GPU", "CPU_AND_NE" and "ALL".
platform::MLModelConfiguration computeUnitOverride(const std::string& name,
                                                   const platform::MLModelConfiguration& base,
                                                   const AppLogger& logger);
/// Whether an environment variable is "0", "false" or "no".
bool isSetToFalse(const std::string& name);
/// The environment variable with the compute units of `jointNoEncProjBatched`.
constexpr auto batchedJointVariable = "VANTORAUDIO_JOINT_BATCHED_CU";

/// Allocates arrays for a network's outputs, so that it needn't do so for each prediction. Some outputs get
/// none: those that the next prediction needs as inputs, and those of unknown shape.
std::optional<platform::MLPredictionOptions> makePredictionOptions(const platform::MLModel& model);

/// Returns how many frames `jointNoEncProjBatched` takes at once, if declared.
std::optional<std::int64_t> batchLength(const NemotronNetworks& networks);
/// Whether the encoder keeps its state itself. Otherwise, the state is an input and an output.
bool encoderIsStateful(const NemotronNetworks& networks);
/// Throws AsrModelsError if a network belongs to another recogniser or has other sizes than "metadata.json".
void requireCompatible(const NemotronNetworks& networks, const NemotronMultilingualStreamingConfig& config);
/// Whether the networks can turn frames into tokens.
bool hasDecodePath(const NemotronNetworks& networks);
/// Whether only `decoderJointArgmax` finds tokens. It returns no scores, so no token can be favoured.
bool lacksScores(const NemotronNetworks& networks);

} // namespace NemotronNetworkFiles
} // namespace vantor
