#pragma once

#include "VantorAudio/Recognition/NemotronStreamingConfig.h"

#include <map>
#include <optional>
#include <set>
#include <string>

namespace vantor {

/// The sizes of a set of multilingual streaming models, and its prompts: numbers that tell the encoder which
/// language to expect.
struct NemotronMultilingualStreamingConfig : NemotronStreamingConfig {
    NemotronMultilingualStreamingConfig();

    std::int64_t numPrompts = 128;
    std::int64_t defaultPromptId = 101;                                  ///< for unset or unknown languages
    std::map<std::string, std::int64_t> promptDictionary{{"auto", 101}}; ///< prompts by language code
    std::set<int> langTagTokenIds; ///< tokens that only name the language

    /// Reads a "metadata.json", without checking the values. Throws platform::FileError, platform::JsonError
    /// and ASRError `processingFailed`.
    static NemotronMultilingualStreamingConfig fromFile(const platform::Path& metadata);
    /// Checks what NemotronStreamingConfig::validate checks, and `vocabSize`, `encoderDim` and the prompts.
    void validate() const;

    /// Returns the prompt for a language code. Also finds "pt-BR" for "pt_br", and "de" for "de-AT". If there
    /// is no such prompt, returns `defaultPromptId`.
    std::int64_t promptId(const std::optional<std::string>& language) const;
    bool operator==(const NemotronMultilingualStreamingConfig&) const = default;
};

} // namespace vantor
