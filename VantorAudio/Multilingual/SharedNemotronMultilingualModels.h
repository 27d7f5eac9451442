#pragma once

#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/Multilingual/NemotronMultilingualStreamingConfig.h"
#include "VantorAudio/Multilingual/NemotronMultilingualTokenizer.h"
#include "VantorAudio/Multilingual/NemotronNetworks.h"

#include <memory>
#include <optional>
#include <string>

namespace vantor {

/// Models that are loaded once for many streams. Copies share the networks. Thread-safe unless modified.
///
///     const SharedNemotronMultilingualModels::Variant german{.languageCode = "de"};
///     const auto models = SharedNemotronMultilingualModels::downloadAndPreloadShared(german);
///     StreamingNemotronMultilingualAsrManager microphoneRecognizer, callRecognizer;
///     microphoneRecognizer.loadFromShared(models);
///     callRecognizer.loadFromShared(models);
struct SharedNemotronMultilingualModels {
    NemotronNetworks networks;
    NemotronMultilingualStreamingConfig config;
    std::shared_ptr<const NemotronMultilingualTokenizer> tokenizer;
    platform::MLModelConfiguration mlConfiguration;

    static platform::MLModelConfiguration defaultConfiguration();
    /// Opens all networks of a folder.
    ///
    /// Throws ASRError `processingFailed` if something is missing or unusable, and AsrModelsError if the
    /// networks don't fit together. Also throws platform::MLModelError, platform::FileError and
    /// platform::JsonError.
    static SharedNemotronMultilingualModels
    preloadShared(const platform::Path& folder,
                  const std::optional<platform::MLModelConfiguration>& configuration = {});

    /// Which model set to download, and where to. There is one for each language group and chunk length.
    struct Variant {
        std::string languageCode;
        int chunkMs = 1120;
        std::optional<platform::Path> directory = {}; ///< for all model sets; default: the models folder
        ProgressHandler progressHandler = {};
    };
    /// Returns the folder for a language's models: "latin" or "multilingual".
    static std::string languageDirectory(const std::string& languageCode);
    /// Downloads the set if necessary, and returns its folder. Throws like ModelHub.
    static platform::Path downloadVariant(const Variant& variant);
    /// Combines `downloadVariant` and `preloadShared`. Also replaces damaged files.
    static SharedNemotronMultilingualModels
    downloadAndPreloadShared(const Variant& variant,
                             const std::optional<platform::MLModelConfiguration>& configuration = {});

    /// Whether the tokenizer file has a fault of an old release: its token for no text, "<blank>", has
    /// another id than the models use.
    static bool tokenizerHasCorruptBlankEntry(const platform::Path& tokenizerPath,
                                              const platform::Path& metadataPath);
};

} // namespace vantor
