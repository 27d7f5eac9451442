#pragma once

#include "Platform/Models/MLFeatureProvider.h"

#include <memory>
#include <optional>
#include <set>
#include <string>

namespace auralex {

/// The values that the stages of a transcription pass to the next stage. The stages of this library pass
/// arrays. Custom stages may pass any other value that an MLFeatureValue can contain.
using AudioProcessorOutputType = platform::MLFeatureValue;
using FeatureExtractorOutputType = platform::MLFeatureValue;
using AudioEncoderOutputType = platform::MLFeatureValue;

// The inputs and outputs of the three neural networks. Each field has the name that the network uses.

class MelSpectrogramInput : public platform::MLFeatureProvider {
public:
    explicit MelSpectrogramInput(platform::MLMultiArray audio) : audio(std::move(audio)) {}
    std::set<std::string> featureNames() const override;
    std::optional<platform::MLFeatureValue> featureValue(const std::string& name) const override;

    platform::MLMultiArray audio;
};

class AudioEncoderInput : public platform::MLFeatureProvider {
public:
    explicit AudioEncoderInput(platform::MLMultiArray features)
        : melspectrogram_features(std::move(features)) {}
    std::set<std::string> featureNames() const override;
    std::optional<platform::MLFeatureValue> featureValue(const std::string& name) const override;

    platform::MLMultiArray melspectrogram_features;
};

class TextDecoderInput : public platform::MLFeatureProvider {
public:
    TextDecoderInput(platform::MLMultiArray input_ids, platform::MLMultiArray cache_length,
                     platform::MLMultiArray key_cache, platform::MLMultiArray value_cache,
                     platform::MLMultiArray kv_cache_update_mask,
                     platform::MLMultiArray encoder_output_embeds,
                     platform::MLMultiArray decoder_key_padding_mask);
    std::set<std::string> featureNames() const override;
    std::optional<platform::MLFeatureValue> featureValue(const std::string& name) const override;

    platform::MLMultiArray input_ids;
    platform::MLMultiArray cache_length;
    platform::MLMultiArray key_cache;
    platform::MLMultiArray value_cache;
    platform::MLMultiArray kv_cache_update_mask;
    platform::MLMultiArray encoder_output_embeds;
    platform::MLMultiArray decoder_key_padding_mask;
};

/// The outputs of a network. Reading a required array that is missing throws WhisperError
/// (`modelsUnavailable`).
class ModelOutput : public platform::MLFeatureProvider {
public:
    explicit ModelOutput(std::shared_ptr<const platform::MLFeatureProvider> features)
        : provider(std::move(features)) {}
    std::set<std::string> featureNames() const override { return provider->featureNames(); }
    std::optional<platform::MLFeatureValue> featureValue(const std::string& name) const override {
        return provider->featureValue(name);
    }

    std::shared_ptr<const platform::MLFeatureProvider> provider;

protected:
    platform::MLMultiArray required(const std::string& name) const;
};

class MelSpectrogramOutput : public ModelOutput {
public:
    using ModelOutput::ModelOutput;
    platform::MLMultiArray melspectrogram_features() const { return required("melspectrogram_features"); }
};

class AudioEncoderOutput : public ModelOutput {
public:
    using ModelOutput::ModelOutput;
    platform::MLMultiArray encoder_output_embeds() const { return required("encoder_output_embeds"); }
};

class TextDecoderOutput : public ModelOutput {
public:
    using ModelOutput::ModelOutput;
    platform::MLMultiArray logits() const { return required("logits"); }
    platform::MLMultiArray key_cache_updates() const { return required("key_cache_updates"); }
    platform::MLMultiArray value_cache_updates() const { return required("value_cache_updates"); }
    /// Returns nothing if the model can't determine the times of words.
    std::optional<platform::MLMultiArray> alignment_heads_weights() const {
        return provider->multiArray("alignment_heads_weights");
    }
};

} // namespace auralex
