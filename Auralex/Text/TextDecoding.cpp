#include "Auralex/Text/TextDecoding.h"

#include "Auralex/Models/Constants.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/TextUtilities.h"

#include <algorithm>
#include <span>
#include <utility>

namespace auralex {

using platform::Float16;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

std::int64_t required(std::optional<std::int64_t> size, const char* name) {
    if (!size)
        throw WhisperError(WhisperError::Case::prepareDecoderInputsFailed,
                           std::string("Unable to determine ") + name);
    return *size;
}

/// Returns the text tokens among the last `maxCount` tokens.
std::vector<int> lastText(const std::vector<int>& tokens, std::ptrdiff_t maxCount, int specialTokenBegin) {
    const std::size_t count = std::min(static_cast<std::size_t>(maxCount), tokens.size());
    return TextUtilities::textTokens(std::span(tokens).last(count), specialTokenBegin);
}

void requireThat(bool condition, const char* errorMessage) {
    if (!condition) throw WhisperError(WhisperError::Case::decodingFailed, errorMessage);
}

/// Copies the columns that a step of the model has produced into a cache, from column `firstColumn` on. Both
/// arrays have the shape [1, height, 1, columns].
void insertColumns(const MLMultiArray& cache, const MLMultiArray& newColumns, std::int64_t firstColumn) {
    const auto& cacheShape = cache.shape();
    const auto& newShape = newColumns.shape();
    requireThat(cacheShape.size() == 4 && newShape.size() == 4 && cacheShape[1] == newShape[1] &&
                    firstColumn >= 0 && firstColumn + newShape[3] <= cacheShape[3],
                "The model's keys and values have the wrong shape for the cache");
    const std::int64_t height = newShape[1], count = newShape[3];
    const std::int64_t targetStep = cache.strides()[1], sourceStep = newColumns.strides()[1];
    for (std::int64_t i = 0; i < count; ++i) {
        Float16* const target = cache.data<Float16>() + (firstColumn + i) * cache.strides()[3];
        const Float16* const source = newColumns.data<Float16>() + i * newColumns.strides()[3];
        for (std::int64_t row = 0; row < height; ++row) target[row * targetStep] = source[row * sourceStep];
    }
}

} // namespace

DecodingInputs TextDecoding::prepareDecoderInputs(const std::vector<int>& initialPrompt) {
    // The second arguments are names for the error message.
    const std::int64_t height = required(kvCacheEmbedDim(), "kvCacheEmbedDim");
    const std::int64_t columns = required(kvCacheMaxSequenceLength(), "kvCacheMaxSequenceLength");
    const std::int64_t audioFrames = required(windowSize(), "encoderOutputDim");
    using enum MLMultiArrayDataType;
    DecodingInputs inputs{
        .initialPrompt = initialPrompt,
        .inputIds = MLMultiArray({1}, int32),
        .cacheLength = MLMultiArray({1}, int32),
        .keyCache = MLMultiArray({1, height, 1, columns}, float16),
        .valueCache = MLMultiArray({1, height, 1, columns}, float16),
        .alignmentWeights = MLMultiArray({columns, audioFrames}, float16),
        .kvCacheUpdateMask = MLMultiArray({1, columns}, int32),
        .decoderKeyPaddingMask = MLMultiArray({1, columns}, float16),
    };
    inputs.reset(static_cast<int>(columns));
    return inputs;
}

void TextDecoding::prefillDecoderInputs(DecodingInputs& inputs,
                                        const std::optional<DecodingOptions>& options) {
    if (!tokenizer) throw WhisperError(WhisperError::Case::tokenizerUnavailable, "Tokenizer is unavailable");
    const SpecialTokens& special = tokenizer->specialTokens();
    std::vector<int> prompt = {special.startOfTranscriptToken};
    if (options) {
        if (isModelMultilingual) {
            const std::string language =
                options->language.value_or(std::string(Constants::defaultLanguageCode));
            prompt.push_back(
                tokenizer->convertTokenToId("<|" + language + "|>").value_or(special.englishToken));
            prompt.push_back(
                tokenizer->convertTokenToId("<|" + std::string(description(options->task)) + "|>")
                    .value_or(special.transcribeToken));
        }
        prompt.push_back(options->withoutTimestamps ? special.noTimestampsToken : special.timeTokenBegin);

        // Earlier text, and a given beginning of the window's text, may each have half of the maximum length.
        constexpr std::ptrdiff_t half = Constants::maxTokenContext / 2;
        if (options->promptTokens) {
            std::vector<int> earlier = lastText(*options->promptTokens, half - 1, special.specialTokenBegin);
            if (!earlier.empty()) {
                earlier.insert(earlier.begin(), special.startOfPreviousToken);
                prompt.insert(prompt.begin(), earlier.begin(), earlier.end());
            }
        }
        if (options->prefixTokens) {
            // Leaves room for one new token and the end token.
            const auto room =
                std::clamp<std::ptrdiff_t>(Constants::maxTokenContext - 2 - std::ssize(prompt), 0, half);
            const std::vector<int> prefix = lastText(*options->prefixTokens, room, special.specialTokenBegin);
            prompt.insert(prompt.end(), prefix.begin(), prefix.end());
        }
    }
    inputs.initialPrompt = std::move(prompt);
}

void TextDecoding::updateKVCache(const MLMultiArray& keyCache, const MLMultiArray& newKeys,
                                 const MLMultiArray& valueCache, const MLMultiArray& newValues,
                                 std::int64_t firstColumn) {
    insertColumns(keyCache, newKeys, firstColumn);
    insertColumns(valueCache, newValues, firstColumn);
}

void TextDecoding::updateAlignmentWeights(const MLMultiArray& allWeights, const MLMultiArray& newWeights,
                                          std::int64_t step) {
    const std::int64_t row = step + 1; // the weights belong to the token that the step has predicted
    const auto& shape = allWeights.shape();
    requireThat(shape.size() == 2 && newWeights.shape().size() == 2 && newWeights.shape()[1] == shape[1] &&
                    row >= 0 && row < shape[0],
                "The model's alignment weights have the wrong shape");
    Float16* const target = allWeights.data<Float16>() + row * allWeights.strides()[0];
    const Float16* const source = newWeights.data<Float16>();
    const std::int64_t targetStep = allWeights.strides()[1], sourceStep = newWeights.strides()[1];
    for (std::int64_t frame = 0; frame < shape[1]; ++frame)
        target[frame * targetStep] = source[frame * sourceStep];
}

} // namespace auralex
