#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/Repo.h"
#include "VantorAudio/Recognition/CustomVocabulary.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <array>
#include <optional>
#include <string_view>

namespace vantor {

enum class CtcModelVariant { ctc110m, ctc06b };
inline constexpr std::array allCtcModelVariants{CtcModelVariant::ctc110m, CtcModelVariant::ctc06b};
struct CtcModelVariantInfo {
    const char* rawValue;
    const char* displayName;
    Repo repo;
};
const CtcModelVariantInfo& variantInfo(CtcModelVariant variant);
std::optional<CtcModelVariant> ctcModelVariant(std::string_view rawValue);

/// The networks that tell how likely each token is in each moment, with their tokens. Terms of a user's
/// vocabulary are found with them. Copies share the networks.
///
/// A folder is a variant's own, as in the model cache: but for `loadDirect`, only its parent counts, and
/// below it the folder that is named after the variant's repository. All of it throws AsrModelsError and the
/// errors of ModelHub.
struct CtcModels {
    platform::MLModel melSpectrogram;
    platform::MLModel encoder;
    platform::MLModelConfiguration configuration = {}; ///< the encoder's
    TokenPieces vocabulary = {};                       ///< without the blank, which is the next token
    CtcModelVariant variant = CtcModelVariant::ctc110m;
    std::optional<platform::Path> directory = {}; ///< also holds the tokenizer

    /// Fetches what is missing or damaged, from the default folder unless told another.
    static CtcModels downloadAndLoad(CtcModelVariant variant,
                                     const std::optional<platform::Path>& folder = {},
                                     const ProgressHandler& progressHandler = {});
    static CtcModels load(const platform::Path& folder, CtcModelVariant variant,
                          const ProgressHandler& progressHandler = {}) {
        return downloadAndLoad(variant, folder, progressHandler);
    }
    /// The same, but keeps nothing open. `force` fetches everything anew. Returns the folder.
    static platform::Path download(CtcModelVariant variant, const std::optional<platform::Path>& folder = {},
                                   bool force = false, const ProgressHandler& progressHandler = {});
    /// Loads what lies in this very folder and asks nobody.
    static CtcModels loadDirect(const platform::Path& folder, CtcModelVariant variant);

    /// Whether networks, vocabulary and tokenizer are there, and whole.
    static bool modelsExist(const platform::Path& folder);
    static platform::Path defaultCacheDirectory(CtcModelVariant variant);
    static platform::MLModelConfiguration defaultConfiguration();
    static platform::MLModelConfiguration melSpectrogramConfiguration();
};

/// A vocabulary whose terms carry tokens of the models beside it.
struct CtcVocabulary {
    CustomVocabularyContext vocab;
    CtcModels models;
};
/// Reads a vocabulary file for the models in the toolkit's own cache, which are fetched if they are missing.
/// Throws as CtcModels, CustomVocabularyContext and CtcTokenizer do.
CtcVocabulary loadWithCtcTokens(const platform::Path& vocabularyFile, CtcModelVariant variant);

} // namespace vantor
