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

/// Returns the text tokens among the last `count` tokens.
std::vector<int> lastText(const std::vector<int>& tokens, std::ptrdiff_t count, int specialTokenBegin) {
    const auto last = std::min(static_cast<std::size_t>(count), tokens.size());
    return TextUtilities::textTokens(std::span(tokens).last(last), specialTokenBegin);
}

void requireThat(bool fits, const char* what) {
    if (!fits) throw WhisperError(WhisperError::Case::decodingFailed, what);
}

/// Copies the n columns that a step of the model has produced into a cache, from column `at` on. `slice` has
/// the shape [1, E, 1, n] and `cache` the shape [1, E, 1, S], where E is the height of a column.
void insertColumns(const MLMultiArray& cache, const MLMultiArray& slice, std::int64_t at) {
    const auto& to = cache.shape();
    const auto& from = slice.shape();
    requireThat(to.size() == 4 && from.size() == 4 && to[1] == from[1] && at >= 0 && at + from[3] <= to[3],
                "The model's keys and values don't fit into the cache");
    const std::int64_t targetStep = cache.strides()[1], sourceStep = slice.strides()[1];
    for (std::int64_t i = 0; i < from[3]; ++i) {
        Float16* const target = cache.data<Float16>() + (at + i) * cache.strides()[3];
        const Float16* const source = slice.data<Float16>() + i * slice.strides()[3];
        for (std::int64_t channel = 0; channel < from[1]; ++channel)
            target[channel * targetStep] = source[channel * sourceStep];
    }
}

} // namespace

DecodingInputs TextDecoding::prepareDecoderInputs(const std::vector<int>& initialPrompt) {
    const std::int64_t width = required(kvCacheEmbedDim(), "kvCacheEmbedDim");
    const std::int64_t columns = required(kvCacheMaxSequenceLength(), "kvCacheMaxSequenceLength");
    const std::int64_t frames = required(windowSize(), "encoderOutputDim");
    // The element types: floats in half precision, and whole numbers.
    constexpr auto half = MLMultiArrayDataType::float16, whole = MLMultiArrayDataType::int32;
    DecodingInputs inputs{
        .initialPrompt = initialPrompt,
        .inputIds = MLMultiArray({1}, whole),
        .cacheLength = MLMultiArray({1}, whole),
        .keyCache = MLMultiArray({1, width, 1, columns}, half),
        .valueCache = MLMultiArray({1, width, 1, columns}, half),
        .alignmentWeights = MLMultiArray({columns, frames}, half),
        .kvCacheUpdateMask = MLMultiArray({1, columns}, whole),
        .decoderKeyPaddingMask = MLMultiArray({1, columns}, half),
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

        // Earlier text, and a given beginning of the window's text, may each fill half of the decoder.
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

void TextDecoding::updateKVCache(const MLMultiArray& keyTensor, const MLMultiArray& keySlice,
                                 const MLMultiArray& valueTensor, const MLMultiArray& valueSlice,
                                 std::int64_t insertAtIndex) {
    insertColumns(keyTensor, keySlice, insertAtIndex);
    insertColumns(valueTensor, valueSlice, insertAtIndex);
}

void TextDecoding::updateAlignmentWeights(const MLMultiArray& alignmentTensor,
                                          const MLMultiArray& alignmentSlice, std::int64_t insertAtIndex) {
    const std::int64_t row = insertAtIndex + 1;
    const auto& shape = alignmentTensor.shape();
    requireThat(shape.size() == 2 && alignmentSlice.shape().size() == 2 &&
                    alignmentSlice.shape()[1] == shape[1] && row >= 0 && row < shape[0],
                "The model's alignment weights don't fit");
    Float16* const target = alignmentTensor.data<Float16>() + row * alignmentTensor.strides()[0];
    const Float16* const source = alignmentSlice.data<Float16>();
    const std::int64_t targetStep = alignmentTensor.strides()[1], sourceStep = alignmentSlice.strides()[1];
    for (std::int64_t frame = 0; frame < shape[1]; ++frame)
        target[frame * targetStep] = source[frame * sourceStep];
}

} // namespace auralex
