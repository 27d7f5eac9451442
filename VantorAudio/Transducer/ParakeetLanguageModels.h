#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/Repo.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <optional>
#include <string>

namespace vantor {

/// The files of a Parakeet transducer for one language: names below its repository's folder.
struct ParakeetLanguageModelConfig {
    int blankId = 0;
    Repo repo;
    std::string displayName;    ///< in messages
    std::string loggerCategory; ///< of the loader
    std::string preprocessorFileName;
    std::string encoderFileName; ///< the 8-bit one where there are two
    std::string decoderFileName;
    std::string vocabularyFileName = "vocab.json";
    std::optional<std::string> jointFileName = {};
    bool hasFp32Encoder = false; ///< beside the other
    std::optional<std::string> fp32EncoderFileName = {};
};

/// The networks of one language with their vocabulary. Copies share the networks.
///
/// A folder is the repository's own and named like it; by default it lies in the toolkit's cache. Throws
/// AsrModelsError, also for a folder of another name, and the errors of ModelHub.
struct ParakeetLanguageModels {
    platform::MLModel preprocessor, encoder, decoder;
    std::optional<platform::MLModel> joint; ///< where the language has one
    platform::MLModelConfiguration configuration;
    TokenPieces vocabulary;
    int blankId = 0;

    struct Options {
        bool useInt8Encoder = true; ///< of two
        std::optional<platform::MLModelConfiguration> configuration = {};
        ProgressHandler progressHandler = {};
    };
    /// Fetches what is missing or damaged.
    static ParakeetLanguageModels load(const ParakeetLanguageModelConfig& config,
                                       const platform::Path& folder, const Options& options);
    /// Fetches what is missing, or everything with `force`, and opens it once to see that it works. Returns
    /// the folder that has it now: a newer release has one of its own.
    static platform::Path download(const ParakeetLanguageModelConfig& config, const Options& options,
                                   const std::optional<platform::Path>& folder = {},
                                   bool downloadBothEncoders = false, bool force = false);
    static ParakeetLanguageModels downloadAndLoad(const ParakeetLanguageModelConfig& config,
                                                  const Options& options,
                                                  const std::optional<platform::Path>& folder = {}) {
        return load(config, folder.value_or(defaultCacheDirectory(config)), options);
    }
    /// Whether all files are there, and whole; of two encoders either.
    static bool modelsExist(const ParakeetLanguageModelConfig& config, const platform::Path& folder);

    static platform::MLModelConfiguration defaultConfiguration();
    static platform::Path defaultCacheDirectory(const ParakeetLanguageModelConfig& config);
};

} // namespace vantor
