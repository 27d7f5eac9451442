#include "Auralex/Core/TokenizerLoading.h"

#include "Auralex/Models/Logging.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Models/WhisperTokenizerWrapper.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "TensylCore/Hub/HubApi.h"

#include <fmt/format.h>

#include <algorithm>

namespace auralex::ModelUtilities {

namespace {

/// Returns whether a tokenizer belongs to a model. `logitsDim` is the size of the model's vocabulary.
bool fits(const WhisperTokenizer& tokenizer, std::optional<std::int64_t> logitsDim) {
    if (!logitsDim) return true;
    const auto lastTime = tokenizer.convertTokenToId("<|30.00|>");
    // The public vocabularies end with the token for 30.00 s. Their sizes differ only by 1, so the size must
    // match exactly. A model with another vocabulary must at least know all tokens that control the decoder.
    if (lastTime && *logitsDim >= englishLogitsDim && *logitsDim <= largev3LogitsDim)
        return *lastTime + 1 == *logitsDim;
    const SpecialTokens& special = tokenizer.specialTokens();
    return std::max({lastTime.value_or(0), special.endToken, special.englishToken, special.noSpeechToken,
                     special.noTimestampsToken, special.startOfPreviousToken, special.startOfTranscriptToken,
                     special.timeTokenBegin, special.transcribeToken, special.translateToken}) < *logitsDim;
}

} // namespace

ModelVariant detectVariant(std::int64_t logitsDim, std::int64_t encoderDim) {
    if (logitsDim == largev3LogitsDim) return ModelVariant::largev3;
    const bool isEnglish = logitsDim == englishLogitsDim;
    if (!isEnglish && logitsDim != multilingualLogitsDim) {
        Logging::error(
            fmt::format("Unrecognized vocabulary size: {}, defaulting to base variant", logitsDim));
        return ModelVariant::base;
    }
    // Larger models have encoders with wider outputs.
    if (encoderDim == 384) return isEnglish ? ModelVariant::tinyEn : ModelVariant::tiny;
    if (encoderDim == 768) return isEnglish ? ModelVariant::smallEn : ModelVariant::small;
    if (encoderDim == 1024) return isEnglish ? ModelVariant::mediumEn : ModelVariant::medium;
    if (encoderDim == 1280 && !isEnglish) return ModelVariant::largev2;
    return isEnglish ? ModelVariant::baseEn : ModelVariant::base;
}

std::string tokenizerNameForVariant(ModelVariant variant) {
    return fmt::format("openai/whisper-{}", description(variant));
}

std::shared_ptr<const WhisperTokenizer>
loadTokenizer(ModelVariant variant, const std::optional<platform::Path>& tokenizerFolder,
              const std::vector<platform::Path>& additionalSearchPaths, bool useBackgroundSession,
              std::optional<std::int64_t> logitsDim) {
    const std::string name = tokenizerNameForVariant(variant);
    // The hub is asked only if no usable tokenizer was found in the folders. As existing files may be damaged
    // then, a download must check their contents.
    const tensyl::HubApi hub({.downloadBase = tokenizerFolder,
                              .useBackgroundSession = useBackgroundSession,
                              .verifiesFiles = true});
    const platform::Path hubFolder = hub.localRepoLocation({name});

    std::vector<platform::Path> folders{hubFolder};
    if (tokenizerFolder) folders.push_back(*tokenizerFolder);
    folders.insert(folders.end(), additionalSearchPaths.begin(), additionalSearchPaths.end());
    // Models with a smaller vocabulary aren't public, so the hub has no tokenizer for them.
    const bool isOnHub = logitsDim.value_or(englishLogitsDim) >= englishLogitsDim;
    std::optional<platform::Path> mismatchedFolder;
    for (const platform::Path& folder : folders) {
        const platform::Path file = folder / "tokenizer.json";
        const bool found = platform::files::exists(file);
        Logging::debug(fmt::format("Checking for local tokenizer at {} - {}", file.string(),
                                   found ? "found" : "not found"));
        if (!found) continue;
        Logging::debug("Found local tokenizer at " + folder.string());
        Logging::debug("Loading tokenizer from " + folder.string());
        try {
            auto tokenizer = std::make_shared<WhisperTokenizerWrapper>(
                tensyl::AutoTokenizerWrapper::fromModelFolder(folder), folder);
            if (fits(*tokenizer, logitsDim)) return tokenizer;
            mismatchedFolder = folder;
        } catch (const std::exception& error) {
            platform::checkCancellation();
            Logging::debug(fmt::format("Error loading local tokenizer: {}", error.what()));
            if (isOnHub) break; // the hub surely has the right one, but other folders may not
        }
    }

    if (!mismatchedFolder) Logging::debug("No tokenizer found in any local search paths");
    if (isOnHub) {
        Logging::debug("Downloading tokenizer from Hub at " + hubFolder.string());
        auto tokenizer = std::make_shared<WhisperTokenizerWrapper>(
            tensyl::AutoTokenizerWrapper::fromPretrained(name, hub), hubFolder);
        if (fits(*tokenizer, logitsDim)) return tokenizer;
        mismatchedFolder = hubFolder;
    }
    throw WhisperError(WhisperError::Case::tokenizerUnavailable,
                       mismatchedFolder
                           ? "The tokenizer in " + mismatchedFolder->string() + " belongs to another model"
                           : "The model has its own vocabulary, but no usable tokenizer in its folder");
}

} // namespace auralex::ModelUtilities
