#pragma once

#include "Auralex/Models/WhisperMLModel.h"
#include "Auralex/Text/TextDecoding.h"

namespace auralex {

/// Turns encoded windows into text with the neural network "TextDecoder", which predicts one token at a time.
class TextDecoder : public TextDecoding, public WhisperMLModel {
public:
    /// Creates a decoder without a model. It will multiply large matrices in 8 bits, which is faster and
    /// nearly as precise.
    TextDecoder() {
        minQuantizedMatrixWidth = platform::MLModelConfiguration::recommendedQuantizedMatrixWidth;
    }

    bool supportsWordTimestamps() const override;
    std::optional<std::int64_t> logitsSize() const override;
    std::optional<std::int64_t> kvCacheEmbedDim() const override;
    std::optional<std::int64_t> kvCacheMaxSequenceLength() const override;
    std::optional<std::int64_t> windowSize() const override;
    std::optional<std::int64_t> embedSize() const override;

    std::optional<TextDecoderOutput> predictLogits(const TextDecoderInput& input) override;
    DecodingResult decodeText(const AudioEncoderOutputType& encoderOutput, DecodingInputs& inputs,
                              TokenSampling& sampler, const DecodingOptions& options,
                              const TranscriptionCallback& callback) override;
    DecodingResult detectLanguage(const AudioEncoderOutputType& encoderOutput, DecodingInputs& inputs,
                                  TokenSampling& sampler, const DecodingOptions& options,
                                  platform::Float16 temperature) override;

    /// Returns the decoder's own `logitsFilters`, followed by those that the options request. `promptLength`
    /// is the number of tokens before the text.
    std::vector<std::shared_ptr<const LogitsFiltering>>
    createLogitsFilters(const DecodingOptions& options, int promptLength,
                        const WhisperTokenizer& tokenizer) const;

private:
    tensyl::EarlyStopActor earlyStopActor_;
};

} // namespace auralex
