#include "VantorAudio/Recognition/NemotronStreamingConfig.h"

#include "Platform/System/Files.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <utility>

namespace vantor {

using platform::MLMultiArray;

std::optional<NemotronChunkSize> nemotronChunkSize(int milliseconds) {
    const auto size = NemotronChunkSize(milliseconds);
    return std::ranges::count(allNemotronChunkSizes, size) ? std::optional(size) : std::nullopt;
}

Repo repo(NemotronChunkSize size) {
    switch (size) {
    case NemotronChunkSize::ms1120:
        return Repo::nemotronStreaming1120;
    case NemotronChunkSize::ms560:
        return Repo::nemotronStreaming560;
    case NemotronChunkSize::ms2240:
        break;
    }
    return Repo::nemotronStreaming2240;
}

std::string subdirectory(NemotronChunkSize size) { return fmt::format("nemotron_coreml_{}ms", int(size)); }

MLMultiArray NemotronMelExtractor::melSpectrogram(std::span<const float> samples) {
    const AudioMelSpectrogram::Flat flat = mel_.computeFlat(samples);
    return MLMultiArray::ofFloats({1, mel_.settings().nMels, flat.numFrames}, flat.mel);
}

NemotronMetadata::NemotronMetadata(const platform::Path& file, const std::string& errorMessage)
    : json_(platform::Json::parse(platform::files::read(file))) {
    if (!json_.object()) throw ASRError::processingFailed(errorMessage);
}

std::int64_t NemotronMetadata::integer(std::string_view key, std::int64_t fallback) const {
    const platform::Json* value = json_.find(key);
    return value ? value->wholeNumber().value_or(fallback) : fallback;
}

MLMultiArray::Shape NemotronMetadata::integers(std::string_view key, MLMultiArray::Shape fallback) const {
    const platform::Json* value = json_.find(key);
    if (!value || !value->array()) return fallback;
    MLMultiArray::Shape numbers;
    for (const platform::Json& element : *value->array()) {
        const auto number = element.wholeNumber();
        if (!number) return fallback;
        numbers.push_back(*number);
    }
    return numbers;
}

NemotronStreamingConfig NemotronStreamingConfig::fromFile(const platform::Path& file) {
    const NemotronMetadata metadata(file, "Invalid metadata.json format");
    NemotronStreamingConfig defaults;
    // If the metadata doesn't tell the length of chunks, they last 1120 ms.
    defaults.chunkMelFrames = 112;
    defaults.chunkMs = 1120;
    defaults.totalMelFrames = 121;
    return {.sampleRate = metadata.integer("sample_rate", defaults.sampleRate),
            .melFeatures = metadata.integer("mel_features", defaults.melFeatures),
            .chunkMelFrames = metadata.integer("chunk_mel_frames", defaults.chunkMelFrames),
            .chunkMs = metadata.integer("chunk_ms", defaults.chunkMs),
            .preEncodeCache = metadata.integer("pre_encode_cache", defaults.preEncodeCache),
            .totalMelFrames = metadata.integer("total_mel_frames", defaults.totalMelFrames),
            .vocabSize = metadata.integer("vocab_size", defaults.vocabSize),
            .blankIdx = metadata.integer("blank_idx", defaults.blankIdx),
            .encoderDim = metadata.integer("encoder_dim", defaults.encoderDim),
            .decoderHidden = metadata.integer("decoder_hidden", defaults.decoderHidden),
            .decoderLayers = metadata.integer("decoder_layers", defaults.decoderLayers),
            .cacheChannelShape = metadata.integers("cache_channel_shape", defaults.cacheChannelShape),
            .cacheTimeShape = metadata.integers("cache_time_shape", defaults.cacheTimeShape)};
}

void NemotronStreamingConfig::require(const char* name, std::int64_t value, std::int64_t minimum,
                                      std::int64_t maximum) {
    if (value < minimum || value > maximum)
        throw ASRError::processingFailed(fmt::format("Invalid metadata.json: {} is {}", name, value));
}

void NemotronStreamingConfig::validate() const {
    constexpr std::int64_t largest = 1 << 16;     // far above the sizes of any model
    constexpr std::int64_t maxElements = 1 << 28; // an array of 1 GB
    require("mel_features", melFeatures, 1, 1024);
    require("chunk_mel_frames", chunkMelFrames, 1, largest);
    require("pre_encode_cache", preEncodeCache, 0, largest);
    require("total_mel_frames", totalMelFrames, preEncodeCache + 1, 2 * largest);
    require("blank_idx", blankIdx, 0, 1 << 30);
    require("decoder_hidden", decoderHidden, 1, largest);
    require("decoder_layers", decoderLayers, 1, 64);
    for (const auto& [name, shape] : {std::pair("cache_channel_shape", &cacheChannelShape),
                                      std::pair("cache_time_shape", &cacheTimeShape)}) {
        bool isValid = !shape->empty();
        std::int64_t elements = 1; // checked at each step, so that it can't overflow
        for (const std::int64_t size : *shape) {
            isValid = isValid && size >= 1 && size <= largest;
            if (isValid) elements *= size;
            isValid = isValid && elements <= maxElements;
        }
        if (!isValid)
            throw ASRError::processingFailed(fmt::format("Invalid metadata.json: {} is {}", name, *shape));
    }
}

} // namespace vantor
