#pragma once

#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/Multilingual/NemotronMultilingualStreamingConfig.h"
#include "VantorAudio/Multilingual/NemotronMultilingualTokenizer.h"
#include "VantorAudio/Multilingual/NemotronNetworks.h"

#include <memory>
#include <optional>
#include <string>

namespace vantor {

/// A model set that is loaded once for any number of streams. Copies share the networks. Thread-safe.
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
    /// Opens all networks of a folder. Throws ASRError `processingFailed` if something is missing or
    /// unusable, AsrModelsError if the networks don't fit, platform::MLModelError, platform::FileError and
    /// platform::JsonError.
    static SharedNemotronMultilingualModels
    preloadShared(const platform::Path& folder,
                  const std::optional<platform::MLModelConfiguration>& configuration = {});

    /// The hub has a set for each group of languages and chunk length.
    struct Variant {
        std::string languageCode;
        int chunkMs = 1120;
        std::optional<platform::Path> directory = {}; ///< default: the toolkit's own models root
        ProgressHandler progressHandler = {};
    };
    /// Returns "latin" or "multilingual".
    static std::string languageDirectory(const std::string& languageCode);
    /// Downloads the set if necessary, and returns its folder. Throws like ModelHub.
    static platform::Path downloadVariant(const Variant& variant);
    /// Combines `downloadVariant` and `preloadShared`. Also replaces damaged files.
    static SharedNemotronMultilingualModels
    downloadAndPreloadShared(const Variant& variant,
                             const std::optional<platform::MLModelConfiguration>& configuration = {});

    /// Whether the tokenizer has a blank entry with another id than the models use.
    static bool tokenizerHasCorruptBlankEntry(const platform::Path& tokenizerPath,
                                              const platform::Path& metadataPath);
};

} // namespace vantor
