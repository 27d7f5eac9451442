#pragma once

#include "Auralex/Text/TextDecoder.h"
#include "Platform/Models/MLModel.h"

#include <functional>
#include <memory>
#include <optional>

namespace auralex {

/// A scripted network's answer to a token at a position.
struct Step {
    int next = 0;
    float score = 20; ///< of that token; all others have 0
    int frame = 0;    ///< with the greatest alignment weight
};
using Script = std::function<Step(int position, int token)>;

constexpr std::int64_t scriptedFrames = 50;

/// Returns a decoder whose network follows the script. At position p it appends a column of the value p + 1
/// to the caches.
template<class Decoder = TextDecoder>
std::shared_ptr<Decoder> scriptedDecoder(std::shared_ptr<const WhisperTokenizer> tokenizer, Script script,
                                         std::int64_t columns = 224) {
    using platform::MLMultiArray;
    constexpr auto half = platform::MLMultiArrayDataType::float16,
                   whole = platform::MLMultiArrayDataType::int32;
    const std::int64_t vocabulary = tokenizer->specialTokens().timeTokenBegin + 1501;
    const auto array = [](MLMultiArray::Shape shape, platform::MLMultiArrayDataType type) {
        return platform::MLFeatureDescription{.multiArrayConstraint = platform::MLMultiArrayConstraint{
                                                  .shape = std::move(shape), .dataType = type}};
    };
    platform::MLModelDescription description{
        .inputDescriptionsByName = {{"input_ids", array({1}, whole)},
                                    {"cache_length", array({1}, whole)},
                                    {"key_cache", array({1, 3, 1, columns}, half)},
                                    {"value_cache", array({1, 3, 1, columns}, half)},
                                    {"kv_cache_update_mask", array({1, columns}, whole)},
                                    {"encoder_output_embeds", array({1, 2, 1, scriptedFrames}, half)},
                                    {"decoder_key_padding_mask", array({1, columns}, half)}},
        .outputDescriptionsByName = {{"logits", array({1, 1, vocabulary}, half)},
                                     {"key_cache_updates", array({1, 3, 1, 1}, half)},
                                     {"value_cache_updates", array({1, 3, 1, 1}, half)},
                                     {"alignment_heads_weights", array({1, scriptedFrames}, half)}}};
    const auto predict = [=](const platform::MLFeatureProvider& input, const platform::MLState*,
                             const platform::MLPredictionOptions&) -> platform::MLModel::Features {
        const auto position = static_cast<int>((*input.multiArray("cache_length"))[0]);
        const Step step = script(position, static_cast<int>((*input.multiArray("input_ids"))[0]));
        const MLMultiArray logits({1, 1, vocabulary}, half), column({1, 3, 1, 1}, half),
            alignment({1, scriptedFrames}, half);
        logits.set(step.next, step.score);
        column.fill(position + 1);
        alignment.set(step.frame, 1);
        return std::make_shared<platform::MLDictionaryFeatureProvider>(
            std::map<std::string, platform::MLFeatureValue>{{"logits", logits},
                                                            {"key_cache_updates", column},
                                                            {"value_cache_updates", column},
                                                            {"alignment_heads_weights", alignment}});
    };
    auto decoder = std::make_shared<Decoder>();
    decoder->tokenizer = std::move(tokenizer);
    decoder->isModelMultilingual = true;
    decoder->setModel(platform::MLModel(std::move(description), predict));
    return decoder;
}

/// Returns an encoded window for the scripted decoder.
inline AudioEncoderOutputType scriptedWindow() {
    return platform::MLMultiArray({1, 2, 1, scriptedFrames}, platform::MLMultiArrayDataType::float16);
}

} // namespace auralex
