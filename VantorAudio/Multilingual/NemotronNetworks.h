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

/// The networks that a multilingual model folder may have, in loading order. The encoder processes a chunk.
/// The others find its tokens: `decoder` with `joint`, or a fused network that does the work of both.
enum class NemotronNetwork {
    encoder,
    decoder,
    joint,
    decoderJointArgmax,    ///< fused; returns only the token, no scores
    decoderJointNoEncProj, ///< fused; takes frames that the encoder has already projected
    decoderJoint,          ///< fused
    jointNoEncProjBatched, ///< takes several projected frames at once
};
using NemotronNetworks = std::map<NemotronNetwork, platform::MLModel>;

namespace NemotronNetworkFiles {

std::string compiledName(NemotronNetwork network);
std::string packageName(NemotronNetwork network);
/// Prefers the compiled model to the package.
std::optional<platform::Path> find(const platform::Path& folder, NemotronNetwork network);
/// Returns the compiled model. If there is only a package, compiles it and saves the result next to it; if
/// the folder isn't writable, returns the package. Throws ASRError `processingFailed` without either, and
/// platform::MLModelError.
platform::Path locateModelBundle(const platform::Path& folder, NemotronNetwork network,
                                 const AppLogger& logger);

/// Returns `base`, unless the environment variable `name` selects compute units: "CPU_ONLY", "CPU_AND_GPU",
/// "ALL", "CPU_AND_NE".
platform::MLModelConfiguration computeUnitOverride(const std::string& name,
                                                   const platform::MLModelConfiguration& base,
                                                   const AppLogger& logger);
/// Whether an environment variable is "0", "false" or "no".
bool isDisabled(const std::string& name);
constexpr auto batchedJointVariable = "VANTORAUDIO_JOINT_BATCHED_CU";

/// Allocates arrays for the outputs that are consumed before the next prediction. Outputs that become inputs
/// again get none, nor do those of unknown shape.
std::optional<platform::MLPredictionOptions> makePredictionOptions(const platform::MLModel& model);

/// Returns how many frames `jointNoEncProjBatched` takes at once, if declared.
std::optional<std::int64_t> batchLength(const NemotronNetworks& networks);
/// Whether the encoder keeps its own state.
bool encoderIsStateful(const NemotronNetworks& networks);
/// Throws AsrModelsError if a network belongs to another recogniser or has other sizes than "metadata.json".
void requireCompatible(const NemotronNetworks& networks, const NemotronMultilingualStreamingConfig& config);
/// Whether the networks can turn frames into tokens.
bool hasDecodePath(const NemotronNetworks& networks);
/// Whether only `decoderJointArgmax` can do that. Then no token can be favoured.
bool lacksScores(const NemotronNetworks& networks);

} // namespace NemotronNetworkFiles
} // namespace vantor
