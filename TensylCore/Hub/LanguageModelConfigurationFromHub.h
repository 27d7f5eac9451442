#pragma once

#include "Platform/System/Path.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Tokenizers/Config.h"

#include <optional>
#include <string>

namespace tensyl {

class HubApi;

/// The JSON configuration files of a language model. Loading starts with the object, on a task of its own;
/// every question waits for it and throws what it failed with: HubClientError, or what
/// `HubApi::snapshot` throws. Any thread.
class LanguageModelConfigurationFromHub {
public:
    struct Configurations {
        std::optional<Config> modelConfig;     ///< "config.json"
        std::optional<Config> tokenizerConfig; ///< "tokenizer_config.json", with the chat template
        Config tokenizerData;                  ///< "tokenizer.json"
    };

    /// From the hub, by way of its mirror.
    LanguageModelConfigurationFromHub(const std::string& modelName, const std::string& revision,
                                      const HubApi& hubApi);
    /// From a local folder.
    explicit LanguageModelConfigurationFromHub(const platform::Path& modelFolder);

    static Configurations loadConfig(const platform::Path& modelFolder);

    Configurations configurations() const { return configPromise_.value(); }
    /// Names its tokenizer class, if "config.json" tells the kind of model: "whisper" gives
    /// "WhisperTokenizer".
    std::optional<Config> tokenizerConfig() const;
    std::optional<std::string> modelType() const;
    Config tokenizerData() const { return configurations().tokenizerData; }

private:
    platform::Task<Configurations> configPromise_;
};

} // namespace tensyl
