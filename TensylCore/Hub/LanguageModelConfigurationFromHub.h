#pragma once

#include "Platform/System/Path.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Tokenizers/Config.h"

#include <optional>
#include <string>

namespace tensyl {

class HubApi;

/// The JSON configuration files of a language model. The constructor starts to load them in the background,
/// and the getters wait until they are loaded. Thread-safe.
///
/// If loading fails, the getters throw the exception: HubClientError, EnvironmentError, platform::JsonError,
/// platform::FileError or platform::CancellationError.
class LanguageModelConfigurationFromHub {
public:
    struct Configurations {
        std::optional<Config> modelConfig;     ///< "config.json": properties of the model
        std::optional<Config> tokenizerConfig; ///< "tokenizer_config.json": settings, and the chat template
        Config tokenizerData;                  ///< "tokenizer.json": the vocabulary, and how to split text
    };

    /// Loads the files from the hub, or from the local copy of the repository if that is current.
    LanguageModelConfigurationFromHub(const std::string& modelName, const std::string& revision,
                                      const HubApi& hubApi);
    /// Loads the files from a local folder, despite the class's name.
    explicit LanguageModelConfigurationFromHub(const platform::Path& modelFolder);

    static Configurations loadConfig(const platform::Path& modelFolder);

    Configurations configurations() const { return configPromise_.value(); }
    /// Returns the tokenizer's configuration. If that doesn't name the tokenizer's class, adds a name that
    /// fits the model type in "config.json". For "whisper", that is "WhisperTokenizer".
    std::optional<Config> tokenizerConfig() const;
    std::optional<std::string> modelType() const; ///< from "config.json"
    /// Returns the tokenizer's vocabulary and rules.
    Config tokenizerData() const { return configurations().tokenizerData; }

private:
    platform::Task<Configurations> configPromise_;
};

} // namespace tensyl
