#include "Auralex/Core/TokenizerLoading.h"

#include "Auralex/Models/WhisperTokenizerWrapper.h"
#include "Platform/System/Files.h"
#include "TensylCore/Hub/HubApi.h"
#include "TensylCore/Runtime/Logging.h"

#include <fmt/format.h>

#include <algorithm>

namespace auralex::ModelUtilities {

using tensyl::Logging;

ModelVariant detectVariant(std::int64_t logitsDim, std::int64_t encoderDim) {
    if (logitsDim == englishLogitsDim) {
        switch (encoderDim) {
        case 384:
            return ModelVariant::tinyEn;
        case 768:
            return ModelVariant::smallEn;
        case 1024:
            return ModelVariant::mediumEn;
        default:
            return ModelVariant::baseEn;
        }
    }
    if (logitsDim == multilingualLogitsDim) {
        switch (encoderDim) {
        case 384:
            return ModelVariant::tiny;
        case 768:
            return ModelVariant::small;
        case 1024:
            return ModelVariant::medium;
        case 1280:
            return ModelVariant::largev2;
        default:
            return ModelVariant::base;
        }
    }
    if (logitsDim == largev3LogitsDim) return ModelVariant::largev3;
    Logging::error(fmt::format("Unrecognized vocabulary size: {}, defaulting to base variant", logitsDim));
    return ModelVariant::base;
}

std::string tokenizerNameForVariant(ModelVariant variant) {
    return fmt::format("openai/whisper-{}", description(variant));
}

std::shared_ptr<const WhisperTokenizer>
loadTokenizer(ModelVariant variant, const std::optional<platform::Path>& tokenizerFolder,
              const std::vector<platform::Path>& additionalSearchPaths, bool useBackgroundSession) {
    const std::string name = tokenizerNameForVariant(variant);
    const tensyl::HubApi hub({.downloadBase = tokenizerFolder, .useBackgroundSession = useBackgroundSession});
    const platform::Path hubFolder = hub.localRepoLocation({name});

    std::vector<platform::Path> folders{hubFolder};
    if (tokenizerFolder) folders.push_back(*tokenizerFolder);
    folders.insert(folders.end(), additionalSearchPaths.begin(), additionalSearchPaths.end());
    const auto chosen = std::find_if(folders.begin(), folders.end(), [](const platform::Path& folder) {
        const platform::Path file = folder / "tokenizer.json";
        const bool found = platform::files::exists(file);
        Logging::debug(fmt::format("Checking for local tokenizer at {} - {}", file.string(),
                                   found ? "found" : "not found"));
        return found;
    });

    if (chosen == folders.end()) {
        Logging::debug("No tokenizer found in any local search paths");
    } else {
        Logging::debug("Found local tokenizer at " + chosen->string());
        Logging::debug("Loading tokenizer from " + chosen->string());
        try {
            return std::make_shared<WhisperTokenizerWrapper>(
                tensyl::AutoTokenizerWrapper::fromModelFolder(*chosen), *chosen);
        } catch (const std::exception& error) { // a fresh copy from the hub may do better
            Logging::debug(fmt::format("Error loading local tokenizer: {}", error.what()));
        }
    }
    Logging::debug("Downloading tokenizer from Hub at " + hubFolder.string());
    return std::make_shared<WhisperTokenizerWrapper>(tensyl::AutoTokenizerWrapper::fromPretrained(name, hub),
                                                     hubFolder);
}

} // namespace auralex::ModelUtilities
