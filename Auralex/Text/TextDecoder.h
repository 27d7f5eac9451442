#pragma once

#include "Auralex/Models/WhisperMLModel.h"
#include "Auralex/Text/TextDecoding.h"

namespace auralex {

/// Decodes token by token with the network "TextDecoder".
class TextDecoder : public TextDecoding, public WhisperMLModel {
public:
    TextDecoder() { minEightBitWidth = platform::MLModelConfiguration::recommendedEightBitWidth; }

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

    /// Returns this decoder's own filters, then those that the options request. `initialPromptIndex` is the
    /// length of the forced prompt.
    std::vector<std::shared_ptr<const LogitsFiltering>>
    createLogitsFilters(const DecodingOptions& options, int initialPromptIndex,
                        const WhisperTokenizer& tokenizer) const;

private:
    tensyl::EarlyStopActor earlyStopActor_;
};

} // namespace auralex
