#include "VantorAudio/Multilingual/NemotronMultilingualStreamingConfig.h"

#include "Platform/Text/Forms.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace vantor {

NemotronMultilingualStreamingConfig::NemotronMultilingualStreamingConfig() {
    // The sizes of the model set for chunks of 1120 ms.
    chunkMelFrames = 112;
    chunkMs = 1120;
    totalMelFrames = 121;
    vocabSize = blankIdx = 13087;
    cacheChannelShape = {1, 24, 56, 1024};
}

NemotronMultilingualStreamingConfig
NemotronMultilingualStreamingConfig::fromFile(const platform::Path& file) {
    const NemotronMetadata metadata(file, "Invalid multilingual metadata.json format");
    NemotronMultilingualStreamingConfig config;
    const auto read = [&](const char* key, std::int64_t& value) { value = metadata.integer(key, value); };
    read("chunk_mel_frames", config.chunkMelFrames);
    read("sample_rate", config.sampleRate);
    read("mel_features", config.melFeatures);
    // Two defaults depend on the chunk's length. A frame lasts 10 ms, and the encoder usually also gets 9
    // frames of the previous chunk. `validate` refuses impossible lengths; here, they only mustn't cause an
    // overflow.
    constexpr std::int64_t limit = 1ll << 40, usualPreEncodeCache = 9;
    const std::int64_t chunk = std::clamp(config.chunkMelFrames, -limit, limit);
    config.chunkMs = metadata.integer("chunk_ms", chunk * 10);
    config.totalMelFrames = metadata.integer("total_mel_frames", chunk + usualPreEncodeCache);
    read("pre_encode_cache", config.preEncodeCache);
    read("vocab_size", config.vocabSize);
    config.blankIdx = metadata.integer("blank_idx", config.vocabSize);
    read("encoder_dim", config.encoderDim);
    read("decoder_hidden", config.decoderHidden);
    read("decoder_layers", config.decoderLayers);
    config.cacheChannelShape = metadata.integers("cache_channel_shape", config.cacheChannelShape);
    config.cacheTimeShape = metadata.integers("cache_time_shape", config.cacheTimeShape);
    read("num_prompts", config.numPrompts);
    read("default_prompt_id", config.defaultPromptId);
    if (const platform::Json* prompts = metadata.json().find("prompt_dictionary");
        prompts && prompts->object()) {
        std::map<std::string, std::int64_t> dictionary;
        bool isValid = true;
        for (const auto& [language, id] : *prompts->object()) {
            isValid &= id.wholeNumber().has_value();
            dictionary[language] = id.wholeNumber().value_or(0);
        }
        if (isValid) config.promptDictionary = std::move(dictionary);
    }
    for (const std::int64_t id : metadata.integers("lang_tag_token_ids", {}))
        if (std::in_range<int>(id)) config.langTagTokenIds.insert(int(id));
    return config;
}

void NemotronMultilingualStreamingConfig::validate() const {
    NemotronStreamingConfig::validate();
    constexpr std::int64_t greatest = std::numeric_limits<std::int32_t>::max();
    require("vocab_size", vocabSize, 0, 1 << 24);
    require("encoder_dim", encoderDim, 1, 1 << 16);
    require("default_prompt_id", defaultPromptId, 0, greatest);
    for (const auto& [language, id] : promptDictionary) require("prompt_dictionary", id, 0, greatest);
}

std::int64_t NemotronMultilingualStreamingConfig::promptId(const std::optional<std::string>& language) const {
    if (!language || language->empty()) return defaultPromptId;
    const std::string code = platform::text::replacing(*language, "_", "-");
    // Try "pt_br", "pt-br", "pt-BR" and "pt" in turn.
    std::vector<std::string> spellings{*language, code};
    if (const std::size_t start = code.find_first_not_of('-'); start != code.npos) { // accepts "-de", too
        const std::size_t end = std::min(code.find('-', start), code.size());
        const std::string first = platform::text::lowercased(code.substr(start, end - start));
        if (end + 1 < code.size())
            spellings.push_back(first + "-" + platform::text::uppercased(code.substr(end + 1)));
        spellings.push_back(first);
    }
    for (const std::string& spelling : spellings)
        if (const auto found = promptDictionary.find(spelling); found != promptDictionary.end())
            return found->second;
    return defaultPromptId;
}

} // namespace vantor
