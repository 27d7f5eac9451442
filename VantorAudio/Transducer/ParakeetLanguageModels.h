#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/Repo.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <optional>
#include <string>

namespace vantor {

/// Describes the ParakeetLanguageModels of one language: where they are, and their files in the repository's
/// folder. They recognise speech, so they aren't what is usually called a language model.
struct ParakeetLanguageModelConfig {
    int blankId = 0;
    Repo repo;
    std::string displayName;    ///< name for messages
    std::string loggerCategory; ///< category of the loader's messages
    std::string preprocessorFileName;
    std::string encoderFileName; ///< the only encoder or, if there are two, the 8-bit one
    std::string decoderFileName;
    std::string vocabularyFileName = "vocab.json";
    std::optional<std::string> jointFileName = {};
    bool hasFp32Encoder = false; ///< whether there is a 32-bit encoder, too; if so, set its name below
    std::optional<std::string> fp32EncoderFileName = {};
};

/// The networks that recognise speech in one language, and their vocabulary. Copies share the networks.
///
/// The models' folder must have the repository's name. By default, it is in VantorAudio's own folder for
/// models.
///
/// Loading and downloading throw AsrModelsError for another folder name and for unusable files, and the
/// errors of ModelHub.
struct ParakeetLanguageModels {
    platform::MLModel preprocessor, encoder, decoder;
    std::optional<platform::MLModel> joint; ///< if the language has one
    platform::MLModelConfiguration configuration;
    TokenPieces vocabulary;
    int blankId = 0;

    struct Options {
        bool useInt8Encoder = true; ///< which encoder to load if there are two
        std::optional<platform::MLModelConfiguration> configuration = {};
        ProgressHandler progressHandler = {};
    };
    /// Loads the models. Downloads missing or damaged files.
    static ParakeetLanguageModels load(const ParakeetLanguageModelConfig& config,
                                       const platform::Path& folder, const Options& options);
    /// Downloads what is missing, or everything with `force`. After a download, opens each model once to
    /// check it. Returns the folder with the files, which may differ from `folder`: a newer release of the
    /// models gets a folder of its own beside it.
    static platform::Path download(const ParakeetLanguageModelConfig& config, const Options& options,
                                   const std::optional<platform::Path>& folder = {},
                                   bool downloadBothEncoders = false, bool force = false);
    /// Calls `load`, which also downloads. By default, uses VantorAudio's own folder for models.
    static ParakeetLanguageModels downloadAndLoad(const ParakeetLanguageModelConfig& config,
                                                  const Options& options,
                                                  const std::optional<platform::Path>& folder = {}) {
        return load(config, folder.value_or(defaultCacheDirectory(config)), options);
    }
    /// Whether all files are present and complete. If there are two encoders, one of them is enough.
    static bool modelsExist(const ParakeetLanguageModelConfig& config, const platform::Path& folder);

    static platform::MLModelConfiguration defaultConfiguration();
    static platform::Path defaultCacheDirectory(const ParakeetLanguageModelConfig& config);
};

} // namespace vantor
