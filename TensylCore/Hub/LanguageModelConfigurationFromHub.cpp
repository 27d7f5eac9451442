#include "TensylCore/Hub/LanguageModelConfigurationFromHub.h"

#include "Platform/System/Files.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Hub/HubApi.h"

namespace tensyl {

namespace files = platform::files;
namespace text = platform::text;
using platform::Path;

namespace {

std::optional<Config> configurationIfPresent(const Path& file) {
    if (!files::exists(file)) return std::nullopt;
    return HubApi::configuration(file);
}

/// Returns the chat template. The tokenizer works without it, so it may be missing or unreadable.
std::optional<std::string> chatTemplate(const Path& folder) {
    try {
        if (const auto jinja = files::readIfPresent(folder / "chat_template.jinja"))
            return platform::utf8::isValid(*jinja) ? jinja : std::nullopt;
        if (const auto json = configurationIfPresent(folder / "chat_template.json"))
            return (*json)["chatTemplate"].string();
    } catch (const platform::Error&) {
    }
    return std::nullopt;
}

Config withMember(const std::optional<Config>& config, const char* name, const std::string& value) {
    const auto* members = config ? config->dictionary() : nullptr;
    Config::Dictionary dictionary = members ? *members : Config::Dictionary();
    dictionary.insert_or_assign(name, value);
    return dictionary;
}

/// Turns "distil whisper" into "Distil Whisper".
std::string capitalized(std::string_view words) {
    std::string result;
    bool startsWord = true;
    for (const auto character : text::characters(words)) {
        result += startsWord ? text::uppercased(character) : text::lowercased(character);
        const bool isWhiteSpace = text::trimmed(character, text::Space::unicode).empty();
        startsWord = isWhiteSpace;
    }
    return result;
}

} // namespace

LanguageModelConfigurationFromHub::LanguageModelConfigurationFromHub(const std::string& modelName,
                                                                     const std::string& revision,
                                                                     const HubApi& hubApi)
    : configPromise_([=] {
          try {
              return loadConfig(
                  hubApi.snapshot({modelName}, revision,
                                  {"config.json", "tokenizer_config.json", "chat_template.jinja",
                                   "chat_template.json", "tokenizer.json"}));
          } catch (const platform::HttpError& error) {
              throw HubClientError(error);
          }
      }) {}

LanguageModelConfigurationFromHub::LanguageModelConfigurationFromHub(const Path& modelFolder)
    : configPromise_([=] { return loadConfig(modelFolder); }) {}

LanguageModelConfigurationFromHub::Configurations
LanguageModelConfigurationFromHub::loadConfig(const Path& modelFolder) {
    Configurations result;
    try {
        result.modelConfig = configurationIfPresent(modelFolder / "config.json");
        const auto tokenizerData = configurationIfPresent(modelFolder / "tokenizer.json");
        if (!tokenizerData)
            throw HubClientError(HubClientError::Case::configurationMissing, "tokenizer.json");
        result.tokenizerData = *tokenizerData;
        result.tokenizerConfig = configurationIfPresent(modelFolder / "tokenizer_config.json");
    } catch (const platform::FileError& error) {
        throw HubClientError(HubClientError::Case::fileSystemError, error.what());
    }
    if (const auto found = chatTemplate(modelFolder))
        result.tokenizerConfig = withMember(result.tokenizerConfig, "chat_template", *found);
    return result;
}

std::optional<Config> LanguageModelConfigurationFromHub::tokenizerConfig() const {
    const auto config = configurations().tokenizerConfig;
    // This key also finds "tokenizer_class".
    if (!config || (*config)["tokenizerClass"].string()) return config;
    const auto type = modelType();
    return type ? withMember(config, "tokenizer_class", capitalized(*type) + "Tokenizer") : config;
}

std::optional<std::string> LanguageModelConfigurationFromHub::modelType() const {
    const auto config = configurations().modelConfig;
    return config ? (*config)["modelType"].string() : std::nullopt;
}

} // namespace tensyl
