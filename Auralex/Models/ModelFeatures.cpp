#include "Auralex/Models/ModelFeatures.h"

#include "Auralex/Models/WhisperError.h"

#include <utility>

namespace auralex {

using platform::MLFeatureValue;
using platform::MLMultiArray;

namespace {

/// The names of the text decoder's inputs, each with the field that contains the array.
constexpr std::pair<const char*, MLMultiArray TextDecoderInput::*> decoderInputs[] = {
    {"input_ids", &TextDecoderInput::input_ids},
    {"cache_length", &TextDecoderInput::cache_length},
    {"key_cache", &TextDecoderInput::key_cache},
    {"value_cache", &TextDecoderInput::value_cache},
    {"kv_cache_update_mask", &TextDecoderInput::kv_cache_update_mask},
    {"encoder_output_embeds", &TextDecoderInput::encoder_output_embeds},
    {"decoder_key_padding_mask", &TextDecoderInput::decoder_key_padding_mask},
};

} // namespace

std::set<std::string> MelSpectrogramInput::featureNames() const { return {"audio"}; }

std::optional<MLFeatureValue> MelSpectrogramInput::featureValue(const std::string& name) const {
    if (name != "audio") return std::nullopt;
    return audio;
}

std::set<std::string> AudioEncoderInput::featureNames() const { return {"melspectrogram_features"}; }

std::optional<MLFeatureValue> AudioEncoderInput::featureValue(const std::string& name) const {
    if (name != "melspectrogram_features") return std::nullopt;
    return melspectrogram_features;
}

TextDecoderInput::TextDecoderInput(MLMultiArray input_ids, MLMultiArray cache_length, MLMultiArray key_cache,
                                   MLMultiArray value_cache, MLMultiArray kv_cache_update_mask,
                                   MLMultiArray encoder_output_embeds, MLMultiArray decoder_key_padding_mask)
    : input_ids(std::move(input_ids)),
      cache_length(std::move(cache_length)),
      key_cache(std::move(key_cache)),
      value_cache(std::move(value_cache)),
      kv_cache_update_mask(std::move(kv_cache_update_mask)),
      encoder_output_embeds(std::move(encoder_output_embeds)),
      decoder_key_padding_mask(std::move(decoder_key_padding_mask)) {}

std::set<std::string> TextDecoderInput::featureNames() const {
    std::set<std::string> names;
    for (const auto& [name, array] : decoderInputs) names.insert(name);
    return names;
}

std::optional<MLFeatureValue> TextDecoderInput::featureValue(const std::string& name) const {
    for (const auto& [inputName, array] : decoderInputs)
        if (name == inputName) return this->*array;
    return std::nullopt;
}

MLMultiArray ModelOutput::required(const std::string& name) const {
    auto array = provider->multiArray(name);
    if (!array) throw WhisperError(WhisperError::Case::modelsUnavailable, "The model produced no " + name);
    return std::move(*array);
}

} // namespace auralex
