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

/// The stage of a transcription that turns an encoded window into text. Several windows may be decoded at
/// once, each with inputs of its own.
class TextDecoding {
public:
    virtual ~TextDecoding() = default;

    // The owner of the decoder sets these before the first window is decoded.
    std::shared_ptr<const WhisperTokenizer> tokenizer;
    bool isModelMultilingual = false;
    /// These are applied before the filters that the options request.
    std::vector<std::shared_ptr<const LogitsFiltering>> logitsFilters;

    // Properties of the model. The sizes are absent if no model is loaded.
    virtual bool supportsWordTimestamps() const = 0;
    virtual std::optional<std::int64_t> logitsSize() const = 0;      ///< size of the vocabulary
    virtual std::optional<std::int64_t> kvCacheEmbedDim() const = 0; ///< values per token in the cache
    virtual std::optional<std::int64_t> kvCacheMaxSequenceLength() const = 0; ///< tokens in the cache
    virtual std::optional<std::int64_t> windowSize() const = 0;               ///< audio frames per window
    virtual std::optional<std::int64_t> embedSize() const = 0;                ///< values per audio frame

    /// Runs one step of the model. Returns nothing if no model is loaded.
    virtual std::optional<TextDecoderOutput> predictLogits(const TextDecoderInput& input) = 0;
    /// Creates the inputs for the loaded model. Throws WhisperError if there is none.
    virtual DecodingInputs prepareDecoderInputs(const std::vector<int>& initialPrompt);
    /// Replaces the inputs' initial prompt by one with the language, the task and the earlier text from the
    /// options. Without options, the new prompt is only the token that starts a transcript.
    virtual void prefillDecoderInputs(DecodingInputs& inputs, const std::optional<DecodingOptions>& options);
    /// Decodes one window, starting with the initial prompt. The inputs must be new or reset.
    ///
    /// The result's cache shares its arrays with the inputs, so use it before the next decoding. Row i of its
    /// alignment weights belongs to token i of the result.
    virtual DecodingResult decodeText(const AudioEncoderOutputType& encoderOutput, DecodingInputs& inputs,
                                      TokenSampling& sampler, const DecodingOptions& options,
                                      const TranscriptionCallback& callback) = 0;
    /// Detects the language of a window. Sets only the result's `language`, `languageProbs` and `timings`.
    virtual DecodingResult detectLanguage(const AudioEncoderOutputType& encoderOutput, DecodingInputs& inputs,
                                          TokenSampling& sampler, const DecodingOptions& options,
                                          platform::Float16 temperature) = 0;

    // The next two functions write to the first array of each pair. Only the reference to it is const.

    /// Writes the keys and values that a step has computed into the caches, from column `firstColumn` on.
    static void updateKVCache(const platform::MLMultiArray& keyCache, const platform::MLMultiArray& newKeys,
                              const platform::MLMultiArray& valueCache,
                              const platform::MLMultiArray& newValues, std::int64_t firstColumn);
    /// Writes the alignment weights of a step into row `step` + 1, which belongs to the token that the step
    /// has predicted.
    static void updateAlignmentWeights(const platform::MLMultiArray& allWeights,
                                       const platform::MLMultiArray& newWeights, std::int64_t step);
};

} // namespace auralex
