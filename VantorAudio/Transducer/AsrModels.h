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

/// The model sets of AsrManager. `v2` is for English, `v3` for many European languages, `tdtCtc110m` is a
/// small set for English, and `tdtJa` is for Japanese.
enum class AsrModelVersion { v2, v3, tdtCtc110m, tdtJa };

/// The properties of a model set.
struct AsrModelVersionInfo {
    const char* name;
    Repo repo;
    int blankId; ///< token that stands for no text; equals the number of real tokens
    int encoderHiddenSize = 1024;
    int decoderLayers = 2;
    bool hasFusedEncoder = false; ///< the preprocessor includes the encoder
    bool isV3Family = false;      ///< true only for `v3`, which supports hints about the language
    const char* decoderFile = ModelNames::ASR::decoderFile;
    const char* jointFile = ModelNames::ASR::jointFile;
    const char* vocabularyFile = ModelNames::ASR::vocabularyFile;
};
const AsrModelVersionInfo& versionInfo(AsrModelVersion version);

/// An encoder for sound of up to a certain length. The usual encoder takes 15 s. Some models also have faster
/// encoders for shorter sound: the encoder ladder. All are in the same model file, as its functions.
struct EncoderLadderFunction {
    double seconds;
    int melFrames; ///< the encoder's input length, in frames of 10 ms
    platform::MLModel model;
};

/// The networks of AsrManager with their vocabulary. Copies share the networks.
///
/// The files of a version are in a folder with the name of its repository, by default in VantorAudio's own
/// folder for models. If a `folder` argument has another name, the folder with the right name beside it is
/// used instead. Only `loadLocal` takes any folder.
///
/// Functions throw AsrModelsError and the errors of ModelHub.
struct AsrModels {
    struct Options {
        AsrModelVersion version = AsrModelVersion::v3;
        ParakeetEncoderPrecision encoderPrecision = ParakeetEncoderPrecision::int8; ///< only for `v3`
        std::optional<platform::MLModelConfiguration> configuration = {};
        std::optional<platform::MLComputeUnits> encoderComputeUnits = {}; ///< default: the configuration's
        ProgressHandler progressHandler = {}; ///< progress starts over for each model
    };

    std::optional<platform::MLModel> encoder; ///< empty if the preprocessor includes it
    platform::MLModel preprocessor;
    platform::MLModel decoder; ///< the prediction network
    platform::MLModel joint;
    /// A small network that comes with `tdtCtc110m`. It isn't needed to transcribe.
    std::optional<platform::MLModel> ctcHead = {};
    /// Faster encoders for shorter sound, shortest first; may include the usual one. `loadLocal` loads none.
    std::vector<EncoderLadderFunction> encoderLadder = {};
    platform::MLModelConfiguration configuration = {};
    TokenPieces vocabulary = {};
    AsrModelVersion version = AsrModelVersion::v3;

    /// Whether the preprocessor and the encoder are separate networks.
    bool usesSplitFrontend() const { return !versionInfo(version).hasFusedEncoder; }

    /// Downloads what is missing, or everything with `force`. After a download, opens each model once to
    /// check it. Returns the folder with the files, which may differ from `folder`: a newer release of the
    /// models gets a folder of its own beside it.
    static platform::Path download(const Options& options, const std::optional<platform::Path>& folder = {},
                                   bool force = false);
    /// Loads the models and their vocabulary. Downloads missing or damaged files.
    static AsrModels load(const Options& options, const std::optional<platform::Path>& folder = {});
    // Other names of `load`. All of them may download.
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
    /// Checks the version that the path suggests, or `v3` if it suggests none.
    static bool modelsExist(const platform::Path& folder);
    /// Whether the models in VantorAudio's own folder can be opened. Never throws.
    static bool isModelValid(AsrModelVersion version,
                             ParakeetEncoderPrecision precision = ParakeetEncoderPrecision::int8);

    /// Returns the version whose repository the path names, if any. Searches the path's last part first.
    static std::optional<AsrModelVersion> inferredVersion(const platform::Path& folder);
    static platform::Path defaultCacheDirectory(AsrModelVersion version);
    static platform::MLModelConfiguration defaultConfiguration();
    /// Like `defaultConfiguration`, but uses only the CPU on build servers, where the environment variable
    /// "CI" is set. `enableFP16` allows less precise calculations, with 16-bit numbers.
    static platform::MLModelConfiguration optimizedConfiguration(bool enableFP16 = true);
};

} // namespace vantor
