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

/// The available CTC models, with 110 and 600 million parameters.
enum class CtcModelVariant { ctc110m, ctc06b };
inline constexpr std::array allCtcModelVariants{CtcModelVariant::ctc110m, CtcModelVariant::ctc06b};
struct CtcModelVariantInfo {
    const char* rawValue; ///< the variant's name, such as "ctc110m"
    const char* displayName;
    Repo repo;
};
const CtcModelVariantInfo& variantInfo(CtcModelVariant variant);
std::optional<CtcModelVariant> ctcModelVariant(std::string_view name);

/// The CTC networks, which compute the probability of each token in each frame, and their vocabulary. Used to
/// find a user's terms in audio. Copies share the networks.
///
/// `folder` is the folder of one variant. Functions that may download ignore its name, because downloads are
/// stored under the name of the variant's repository: instead of "models/mine", they use
/// "models/parakeet-ctc-110m-coreml". Throws AsrModelsError, platform::JsonError and the errors of ModelHub.
struct CtcModels {
    platform::MLModel melSpectrogram;
    platform::MLModel encoder;
    platform::MLModelConfiguration configuration = {}; ///< configuration of the encoder
    TokenPieces vocabulary = {};                       ///< without the blank, whose id comes next
    CtcModelVariant variant = CtcModelVariant::ctc110m;
    std::optional<platform::Path> directory = {}; ///< the folder of the models and the tokenizer

    /// Loads the models, by default from `defaultCacheDirectory`, and downloads what is missing or damaged.
    static CtcModels downloadAndLoad(CtcModelVariant variant,
                                     const std::optional<platform::Path>& folder = {},
                                     const ProgressHandler& progressHandler = {});
    /// Despite its name, downloads like `downloadAndLoad`. Only `loadDirect` never does.
    static CtcModels load(const platform::Path& folder, CtcModelVariant variant,
                          const ProgressHandler& progressHandler = {}) {
        return downloadAndLoad(variant, folder, progressHandler);
    }
    /// Downloads what is missing, or everything with `force`, and returns the folder. After a download,
    /// checks that the models load.
    static platform::Path download(CtcModelVariant variant, const std::optional<platform::Path>& folder = {},
                                   bool force = false, const ProgressHandler& progressHandler = {});
    /// Loads the models from exactly this folder, without network access.
    static CtcModels loadDirect(const platform::Path& folder, CtcModelVariant variant);

    /// Whether networks, vocabulary and tokenizer are present and complete.
    static bool modelsExist(const platform::Path& folder);
    static platform::Path defaultCacheDirectory(CtcModelVariant variant);
    static platform::MLModelConfiguration defaultConfiguration();
    static platform::MLModelConfiguration melSpectrogramConfiguration();
};

/// A vocabulary that was split into tokens for these models.
struct CtcVocabulary {
    CustomVocabularyContext vocab;
    CtcModels models;
};
/// Reads a vocabulary file, and loads the models with `CtcModels::downloadAndLoad`. Throws what CtcModels,
/// CustomVocabularyContext and CtcTokenizer throw.
CtcVocabulary loadWithCtcTokens(const platform::Path& vocabularyFile, CtcModelVariant variant);

} // namespace vantor
