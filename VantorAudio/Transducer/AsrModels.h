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

/// What a version implies.
struct AsrModelVersionInfo {
    const char* name;
    Repo repo;
    int blankId; ///< also the number of tokens
    int encoderHiddenSize;
    int decoderLayers;
    bool hasFusedEncoder; ///< the preprocessor gives encoder frames itself
    bool isV3Family;
    const char *decoderFile, *jointFile, *vocabularyFile;
};
const AsrModelVersionInfo& versionInfo(AsrModelVersion version);

/// The encoder for one shorter length of sound.
struct EncoderLadderFunction {
    double seconds;
    int melFrames; ///< that it takes
    platform::MLModel model;
};

/// The networks of the TDT recogniser with their vocabulary. Copies share the networks.
///
/// A folder is a version's own, as in the model cache: but for `loadLocal`, only its parent counts, and below
/// it the folder that is named after the version's repository. By default it lies in the toolkit's own cache.
/// All of it throws AsrModelsError and the errors of ModelHub.
struct AsrModels {
    struct Options {
        AsrModelVersion version = AsrModelVersion::v3;
        ParakeetEncoderPrecision encoderPrecision = ParakeetEncoderPrecision::int8; ///< of `v3` alone
        std::optional<platform::MLModelConfiguration> configuration = {};
        std::optional<platform::MLComputeUnits> encoderComputeUnits = {}; ///< else the configuration's
        ProgressHandler progressHandler = {};                             ///< called for each model anew
    };

    std::optional<platform::MLModel> encoder; ///< none where the preprocessor holds it
    platform::MLModel preprocessor;
    platform::MLModel decoder; ///< the prediction network
    platform::MLModel joint;
    std::optional<platform::MLModel> ctcHead = {};
    std::vector<EncoderLadderFunction> encoderLadder = {}; ///< shortest first
    platform::MLModelConfiguration configuration = {};
    TokenPieces vocabulary = {};
    AsrModelVersion version = AsrModelVersion::v3;

    bool usesSplitFrontend() const { return !versionInfo(version).hasFusedEncoder; }

    /// Makes sure that all files are there and that each model opens. `force` fetches everything anew.
    /// Returns the folder that has them now: a newer release has one of its own.
    static platform::Path download(const Options& options, const std::optional<platform::Path>& folder = {},
                                   bool force = false);
    /// Loads the models with their vocabulary, fetching what is missing or damaged. It has three other names.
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
    /// Loads what lies in this very folder and asks nobody.
    static AsrModels loadLocal(const platform::Path& folder, const Options& options);

    /// Whether all files are there, and whole.
    static bool modelsExist(const platform::Path& folder, AsrModelVersion version,
                            ParakeetEncoderPrecision precision = ParakeetEncoderPrecision::int8);
    /// The same for the version that the folder's name tells, else for `v3`.
    static bool modelsExist(const platform::Path& folder);
    /// Whether the models in the toolkit's own cache can be opened. Never throws.
    static bool isModelValid(AsrModelVersion version,
                             ParakeetEncoderPrecision precision = ParakeetEncoderPrecision::int8);

    /// The version whose folder name the path ends with, or else holds.
    static std::optional<AsrModelVersion> inferredVersion(const platform::Path& folder);
    static platform::Path defaultCacheDirectory(AsrModelVersion version);
    static platform::MLModelConfiguration defaultConfiguration();
    /// The processor alone on machines that test (environment variable "CI").
    static platform::MLModelConfiguration optimizedConfiguration(bool enableFP16 = true);
};

} // namespace vantor
