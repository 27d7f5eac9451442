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

/// What the folder of a multilingual model set may hold, in the order in which it is loaded. The encoder
/// hears a chunk. The others find the tokens in it: `decoder` with `joint`, or a fused network that does the
/// work of both.
enum class NemotronNetwork {
    encoder,
    decoder,
    joint,
    decoderJointArgmax,    ///< fused; tells the token itself, no scores
    decoderJointNoEncProj, ///< fused; hears frames that the encoder has projected already
    decoderJoint,          ///< fused
    jointNoEncProjBatched, ///< hears several projected frames at once
};
using NemotronNetworks = std::map<NemotronNetwork, platform::MLModel>;

namespace NemotronNetworkFiles {

std::string compiledName(NemotronNetwork network);
std::string packageName(NemotronNetwork network);
/// The compiled one if it is there.
std::optional<platform::Path> find(const platform::Path& folder, NemotronNetwork network);
/// Compiles a package the first time and keeps the result beside it, if the folder can be written. Throws
/// ASRError `processingFailed` without either, and platform::MLModelError.
platform::Path locateModelBundle(const platform::Path& folder, NemotronNetwork network,
                                 const AppLogger& logger);

/// `base`, unless an environment variable names compute units: "CPU_ONLY", "CPU_AND_GPU", "ALL",
/// "CPU_AND_NE".
platform::MLModelConfiguration computeUnitOverride(const std::string& name,
                                                   const platform::MLModelConfiguration& base,
                                                   const AppLogger& logger);
/// Whether an environment variable is "0", "false" or "no".
bool isDeclined(const std::string& name);
constexpr auto batchedJointVariable = "VANTORAUDIO_JOINT_BATCHED_CU";

/// Arrays for the outputs that are used up before the next prediction. Those that go back in as inputs get
/// none, nor do those of unknown shape.
std::optional<platform::MLPredictionOptions> makePredictionOptions(const platform::MLModel& model);

/// How many frames `jointNoEncProjBatched` hears at once, if it tells.
std::optional<std::int64_t> batchLength(const NemotronNetworks& networks);
/// Whether the encoder keeps its memory itself.
bool encoderIsStateful(const NemotronNetworks& networks);
/// Refuses networks of other sizes than "metadata.json" tells, and of other recognisers: throws
/// AsrModelsError.
void requireFitting(const NemotronNetworks& networks, const NemotronMultilingualStreamingConfig& config);
/// Whether there is a way from frames to tokens.
bool hasDecodePath(const NemotronNetworks& networks);
/// Whether `decoderJointArgmax` is the only way: no token can be favoured there.
bool lacksScores(const NemotronNetworks& networks);

} // namespace NemotronNetworkFiles
} // namespace vantor
