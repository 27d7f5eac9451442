#pragma once

#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/Multilingual/NemotronMultilingualStreamingConfig.h"
#include "VantorAudio/Multilingual/NemotronMultilingualTokenizer.h"
#include "VantorAudio/Multilingual/NemotronNetworks.h"

#include <memory>
#include <optional>
#include <string>

namespace vantor {

/// A model set that is loaded once for any number of streams. Copies share the networks. Any thread.
///
///     const SharedNemotronMultilingualModels::Variant german{.languageCode = "de"};
///     const auto models = SharedNemotronMultilingualModels::downloadAndPreloadShared(german);
///     StreamingNemotronMultilingualAsrManager microphone, call;
///     microphone.loadFromShared(models);
///     call.loadFromShared(models);
struct SharedNemotronMultilingualModels {
    NemotronNetworks networks;
    NemotronMultilingualStreamingConfig config;
    std::shared_ptr<const NemotronMultilingualTokenizer> tokenizer;
    platform::MLModelConfiguration mlConfiguration;

    static platform::MLModelConfiguration defaultConfiguration();
    /// Opens all that a folder holds. Throws ASRError `processingFailed` when something is missing or
    /// useless, AsrModelsError when the networks don't fit, platform::MLModelError, platform::FileError and
    /// platform::JsonError.
    static SharedNemotronMultilingualModels
    preloadShared(const platform::Path& folder,
                  const std::optional<platform::MLModelConfiguration>& configuration = {});

    /// The hub has sets for groups of languages and for lengths of chunks.
    struct Variant {
        std::string languageCode;
        int chunkMs = 1120;
        std::optional<platform::Path> directory = {}; ///< in place of the toolkit's own models root
        ProgressHandler progressHandler = {};
    };
    /// "latin" or "multilingual".
    static std::string languageDirectory(const std::string& languageCode);
    /// Fetches the set unless it is there, and returns its folder. Throws as ModelHub does.
    static platform::Path downloadVariant(const Variant& variant);
    /// Both; what is missing or damaged is fetched.
    static SharedNemotronMultilingualModels
    downloadAndPreloadShared(const Variant& variant,
                             const std::optional<platform::MLModelConfiguration>& configuration = {});

    /// Whether a table gives the blank an id that the models don't mean.
    static bool tokenizerHasCorruptBlankEntry(const platform::Path& tokenizerPath,
                                              const platform::Path& metadataPath);
};

} // namespace vantor
