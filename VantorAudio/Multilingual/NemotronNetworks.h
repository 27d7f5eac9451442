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
/// frames, for which the first step of `joint` is already done. Networks with "NoEncProj" (no encoder
/// projection) in their names take these and skip that step.
///
/// The short names in brackets appear in log messages.
enum class NemotronNetwork {
    encoder,
    decoder, ///< also called the prediction network
    joint,
    decoderJointArgmax,    ///< fused; returns only the best token, without scores ("B2")
    decoderJointNoEncProj, ///< fused; takes projected frames ("B3+B1")
    decoderJoint,          ///< fused ("B1")
    jointNoEncProjBatched, ///< like `joint`, but takes several projected frames at once ("smart-spec")
};
using NemotronNetworks = std::map<NemotronNetwork, platform::MLModel>;

/// Whether an environment variable is "0", "false" or "no".
bool isVariableFalse(const std::string& name);

namespace NemotronNetworkFiles {

/// Values per projected frame, as the batched joint network (`jointNoEncProjBatched`) expects them.
constexpr std::int64_t projectionWidth = 640;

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

/// Returns `base`, unless the environment variable `name` selects compute units: "CPU" or "CPU_ONLY",
/// "CPU_AND_GPU", "CPU_AND_NE" or "ALL". Then ignores `base` and returns default settings with these units.
platform::MLModelConfiguration computeUnitOverride(const std::string& name,
                                                   const platform::MLModelConfiguration& base,
                                                   const AppLogger& logger);
/// The environment variable with the compute units of the batched joint network.
constexpr auto batchedJointVariable = "VANTORAUDIO_JOINT_BATCHED_CU";

/// Allocates arrays for a network's outputs, so that it needn't do so for each prediction. Some outputs get
/// none: those that the next prediction needs as inputs, and those of unknown shape.
std::optional<platform::MLPredictionOptions> makePredictionOptions(const platform::MLModel& model);

/// Returns how many frames the batched joint network takes at once. Empty if it is missing or doesn't say.
std::optional<std::int64_t> framesPerBatch(const NemotronNetworks& networks);
/// Whether the encoder keeps its caches itself. Otherwise, they are inputs and outputs.
bool encoderIsStateful(const NemotronNetworks& networks);
/// Throws AsrModelsError if a network belongs to another recogniser or has other sizes than "metadata.json".
void requireCompatible(const NemotronNetworks& networks, const NemotronMultilingualStreamingConfig& config);
/// Whether the networks can turn frames into tokens.
bool canFindTokens(const NemotronNetworks& networks);
/// Whether `decoderJointArgmax` is the only way to find tokens. It returns no scores, so the user's terms
/// can't be favoured.
bool lacksScores(const NemotronNetworks& networks);

} // namespace NemotronNetworkFiles
} // namespace vantor
