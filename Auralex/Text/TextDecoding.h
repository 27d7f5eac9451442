#pragma once

#include "Auralex/Models/DecodingInputs.h"
#include "Auralex/Models/DecodingOptions.h"
#include "Auralex/Models/DecodingResult.h"
#include "Auralex/Models/ModelFeatures.h"
#include "Auralex/Models/TranscriptionResult.h"
#include "Auralex/Models/WhisperTokenizer.h"
#include "Auralex/Text/LogitsFiltering.h"
#include "Auralex/Text/TokenSampling.h"
#include "Platform/Models/Float16.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace auralex {

/// The stage that turns an encoded window into text. Several windows may be decoded at once, each with inputs
/// of its own.
class TextDecoding {
public:
    virtual ~TextDecoding() = default;

    // Set by the decoder's owner before it decodes.
    std::shared_ptr<const WhisperTokenizer> tokenizer;
    bool isModelMultilingual = false;
    std::vector<std::shared_ptr<const LogitsFiltering>> logitsFilters; ///< applied before the options' own

    // Properties of the model; nothing if none is loaded.
    virtual bool supportsWordTimestamps() const = 0;
    virtual std::optional<std::int64_t> logitsSize() const = 0; ///< size of the vocabulary
    virtual std::optional<std::int64_t> kvCacheEmbedDim() const = 0;
    virtual std::optional<std::int64_t> kvCacheMaxSequenceLength() const = 0;
    virtual std::optional<std::int64_t> windowSize() const = 0; ///< audio frames per window
    virtual std::optional<std::int64_t> embedSize() const = 0;

    /// Runs one step of the model. Returns nothing if none is loaded.
    virtual std::optional<TextDecoderOutput> predictLogits(const TextDecoderInput& input) = 0;
    virtual DecodingInputs prepareDecoderInputs(const std::vector<int>& initialPrompt);
    /// Sets the initial prompt that the options ask for. Without options, it is only the token that starts a
    /// transcript.
    virtual void prefillDecoderInputs(DecodingInputs& inputs, const std::optional<DecodingOptions>& options);
    /// Decodes one window, starting with the initial prompt; the inputs must be new or reset. The result's
    /// cache shares its arrays with the inputs, so use it before the next decoding. Row i of its alignment
    /// weights belongs to token i of the result.
    virtual DecodingResult decodeText(const AudioEncoderOutputType& encoderOutput, DecodingInputs& inputs,
                                      TokenSampling& sampler, const DecodingOptions& options,
                                      const TranscriptionCallback& callback) = 0;
    /// Fills only `language`, `languageProbs` and `timings`.
    virtual DecodingResult detectLanguage(const AudioEncoderOutputType& encoderOutput, DecodingInputs& inputs,
                                          TokenSampling& sampler, const DecodingOptions& options,
                                          platform::Float16 temperature) = 0;

    /// Writes the output of a step, [1, E, 1, n], into the caches' columns from `insertAtIndex` on.
    static void updateKVCache(const platform::MLMultiArray& keyTensor, const platform::MLMultiArray& keySlice,
                              const platform::MLMultiArray& valueTensor,
                              const platform::MLMultiArray& valueSlice, std::int64_t insertAtIndex);
    /// Writes a step's weights into the row after `insertAtIndex`, which belongs to the token it produced.
    static void updateAlignmentWeights(const platform::MLMultiArray& alignmentTensor,
                                       const platform::MLMultiArray& alignmentSlice,
                                       std::int64_t insertAtIndex);
};

} // namespace auralex
