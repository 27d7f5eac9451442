#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/Repo.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <optional>
#include <string>

namespace vantor {

/// The file names of a Parakeet transducer for one language, relative to its repository's folder.
struct ParakeetLanguageModelConfig {
    int blankId = 0;
    Repo repo;
    std::string displayName;    ///< in messages
    std::string loggerCategory; ///< of the loader
    std::string preprocessorFileName;
    std::string encoderFileName; ///< the 8-bit one if there are two
    std::string decoderFileName;
    std::string vocabularyFileName = "vocab.json";
    std::optional<std::string> jointFileName = {};
    bool hasFp32Encoder = false; ///< in addition to the 8-bit one
    std::optional<std::string> fp32EncoderFileName = {};
};

/// The networks of one language with their vocabulary. Copies share the networks.
///
/// A folder must be named after the repository. By default it is in the toolkit's cache. Functions throw
/// AsrModelsError, also for a folder with another name, and the errors of ModelHub.
struct ParakeetLanguageModels {
    platform::MLModel preprocessor, encoder, decoder;
    std::optional<platform::MLModel> joint; ///< if the language has one
    platform::MLModelConfiguration configuration;
    TokenPieces vocabulary;
    int blankId = 0;

    struct Options {
        bool useInt8Encoder = true; ///< if there are two
        std::optional<platform::MLModelConfiguration> configuration = {};
        ProgressHandler progressHandler = {};
    };
    /// Downloads missing or damaged files.
    static ParakeetLanguageModels load(const ParakeetLanguageModelConfig& config,
                                       const platform::Path& folder, const Options& options);
    /// Downloads what is missing, or everything with `force`, and opens the models once to check them.
    /// Returns the folder that now has the files, as a newer release gets a folder of its own.
    static platform::Path download(const ParakeetLanguageModelConfig& config, const Options& options,
                                   const std::optional<platform::Path>& folder = {},
                                   bool downloadBothEncoders = false, bool force = false);
    static ParakeetLanguageModels downloadAndLoad(const ParakeetLanguageModelConfig& config,
                                                  const Options& options,
                                                  const std::optional<platform::Path>& folder = {}) {
        return load(config, folder.value_or(defaultCacheDirectory(config)), options);
    }
    /// Whether all files are present and complete. If there are two encoders, one is enough.
    static bool modelsExist(const ParakeetLanguageModelConfig& config, const platform::Path& folder);

    static platform::MLModelConfiguration defaultConfiguration();
    static platform::Path defaultCacheDirectory(const ParakeetLanguageModelConfig& config);
};

} // namespace vantor
