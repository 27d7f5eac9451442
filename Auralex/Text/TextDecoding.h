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

    // Read from the model; nothing without one.
    virtual bool supportsWordTimestamps() const = 0;
    virtual std::optional<std::int64_t> logitsSize() const = 0; ///< size of the vocabulary
    virtual std::optional<std::int64_t> kvCacheEmbedDim() const = 0;
    virtual std::optional<std::int64_t> kvCacheMaxSequenceLength() const = 0;
    virtual std::optional<std::int64_t> windowSize() const = 0; ///< audio frames a window
    virtual std::optional<std::int64_t> embedSize() const = 0;

    /// One step of the model; nothing without a model.
    virtual std::optional<TextDecoderOutput> predictLogits(const TextDecoderInput& input) = 0;
    virtual DecodingInputs prepareDecoderInputs(const std::vector<int>& initialPrompt);
    /// Makes the prompt that the options ask for the initial one. Without options it is the start of a
    /// transcript alone.
    virtual void prefillDecoderInputs(DecodingInputs& inputs, const std::optional<DecodingOptions>& options);
    /// Decodes one window from the initial prompt on; the inputs must be fresh or reset. The arrays of the
    /// result's cache are the inputs' own: use them before the next decoding. Row i of its alignment weights
    /// belongs to token i of the result.
    virtual DecodingResult decodeText(const AudioEncoderOutputType& encoderOutput, DecodingInputs& inputs,
                                      TokenSampling& sampler, const DecodingOptions& options,
                                      const TranscriptionCallback& callback) = 0;
    /// Fills only `language`, `languageProbs` and `timings`.
    virtual DecodingResult detectLanguage(const AudioEncoderOutputType& encoderOutput, DecodingInputs& inputs,
                                          TokenSampling& sampler, const DecodingOptions& options,
                                          platform::Float16 temperature) = 0;

    /// Writes what a step returned, [1, E, 1, n], into the caches' columns from `insertAtIndex` on.
    static void updateKVCache(const platform::MLMultiArray& keyTensor, const platform::MLMultiArray& keySlice,
                              const platform::MLMultiArray& valueTensor,
                              const platform::MLMultiArray& valueSlice, std::int64_t insertAtIndex);
    /// Writes a step's weights into the row behind `insertAtIndex`: that of the token which the step gave.
    static void updateAlignmentWeights(const platform::MLMultiArray& alignmentTensor,
                                       const platform::MLMultiArray& alignmentSlice,
                                       std::int64_t insertAtIndex);
};

} // namespace auralex
