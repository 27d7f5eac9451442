#pragma once

#include "Platform/System/Path.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Tokenizers/Config.h"

#include <optional>
#include <string>

namespace tensyl {

class HubApi;

/// The JSON configuration files of a language model. The constructor starts a task that loads them. The other
/// functions wait for it and rethrow its exception: HubClientError, EnvironmentError, platform::FileError or
/// platform::CancellationError. Thread-safe.
class LanguageModelConfigurationFromHub {
public:
    struct Configurations {
        std::optional<Config> modelConfig;     ///< "config.json"
        std::optional<Config> tokenizerConfig; ///< "tokenizer_config.json", with the chat template
        Config tokenizerData;                  ///< "tokenizer.json"
    };

    /// Loads them from the hub, through its mirror.
    LanguageModelConfigurationFromHub(const std::string& modelName, const std::string& revision,
                                      const HubApi& hubApi);
    /// Loads them from a local folder.
    explicit LanguageModelConfigurationFromHub(const platform::Path& modelFolder);

    static Configurations loadConfig(const platform::Path& modelFolder);

    Configurations configurations() const { return configPromise_.value(); }
    /// Returns the tokenizer's configuration. Adds a missing class if "config.json" has the model type:
    /// "WhisperTokenizer" for "whisper".
    std::optional<Config> tokenizerConfig() const;
    std::optional<std::string> modelType() const;
    Config tokenizerData() const { return configurations().tokenizerData; }

private:
    platform::Task<Configurations> configPromise_;
};

} // namespace tensyl
