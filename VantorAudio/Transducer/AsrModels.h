#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/ModelHub/Repo.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// The model sets of the TDT recogniser: English, many European languages, a small English one, Japanese.
enum class AsrModelVersion { v2, v3, tdtCtc110m, tdtJa };

/// The properties of a version.
struct AsrModelVersionInfo {
    const char* name;
    Repo repo;
    int blankId; ///< also the number of tokens
    int encoderHiddenSize;
    int decoderLayers;
    bool hasFusedEncoder; ///< the preprocessor includes the encoder
    bool isV3Family;
    const char *decoderFile, *jointFile, *vocabularyFile;
};
const AsrModelVersionInfo& versionInfo(AsrModelVersion version);

/// The encoder for sound of one fixed length.
struct EncoderLadderFunction {
    double seconds;
    int melFrames; ///< its input length
    platform::MLModel model;
};

/// The networks of the TDT recogniser with their vocabulary. Copies share the networks.
///
/// A folder argument is the version's own folder, by default the one in the toolkit's cache. Except in
/// `loadLocal`, only its parent counts: the models are in the folder there that is named after the version's
/// repository. Functions throw AsrModelsError and the errors of ModelHub.
struct AsrModels {
    struct Options {
        AsrModelVersion version = AsrModelVersion::v3;
        ParakeetEncoderPrecision encoderPrecision = ParakeetEncoderPrecision::int8; ///< only for `v3`
        std::optional<platform::MLModelConfiguration> configuration = {};
        std::optional<platform::MLComputeUnits> encoderComputeUnits = {}; ///< default: the configuration's
        ProgressHandler progressHandler = {};                             ///< starts over for each model
    };

    std::optional<platform::MLModel> encoder; ///< empty if the preprocessor includes it
    platform::MLModel preprocessor;
    platform::MLModel decoder; ///< the prediction network
    platform::MLModel joint;
    std::optional<platform::MLModel> ctcHead = {};
    std::vector<EncoderLadderFunction> encoderLadder = {}; ///< shortest first
    platform::MLModelConfiguration configuration = {};
    TokenPieces vocabulary = {};
    AsrModelVersion version = AsrModelVersion::v3;

    bool usesSplitFrontend() const { return !versionInfo(version).hasFusedEncoder; }

    /// Downloads what is missing, or everything with `force`, and checks that each model opens. Returns the
    /// folder that now has the files, as a newer release gets a folder of its own.
    static platform::Path download(const Options& options, const std::optional<platform::Path>& folder = {},
                                   bool force = false);
    /// Loads the models and their vocabulary. Downloads missing or damaged files. The next three are aliases.
    static AsrModels load(const Options& options, const std::optional<platform::Path>& folder = {});
    static AsrModels downloadAndLoad(const Options& options,
                                     const std::optional<platform::Path>& folder = {}) {
        return load(options, folder);
    }
    static AsrModels loadWithAutoRecovery(const Options& options,
                                          const std::optional<platform::Path>& folder = {}) {
        return load(options, folder);
    }
    static AsrModels loadFromCache(const Options& options) { return load(options); }
    /// Loads the files of exactly this folder, without using the network.
    static AsrModels loadLocal(const platform::Path& folder, const Options& options);

    /// Whether all files are present and complete.
    static bool modelsExist(const platform::Path& folder, AsrModelVersion version,
                            ParakeetEncoderPrecision precision = ParakeetEncoderPrecision::int8);
    /// The same for the version that the folder's name suggests, or else for `v3`.
    static bool modelsExist(const platform::Path& folder);
    /// Whether the models in the toolkit's own cache can be opened. Never throws.
    static bool isModelValid(AsrModelVersion version,
                             ParakeetEncoderPrecision precision = ParakeetEncoderPrecision::int8);

    /// Returns the version whose folder name the path ends with or, failing that, contains.
    static std::optional<AsrModelVersion> inferredVersion(const platform::Path& folder);
    static platform::Path defaultCacheDirectory(AsrModelVersion version);
    static platform::MLModelConfiguration defaultConfiguration();
    /// Uses only the CPU on build servers, where the environment variable "CI" is set.
    static platform::MLModelConfiguration optimizedConfiguration(bool enableFP16 = true);
};

} // namespace vantor
