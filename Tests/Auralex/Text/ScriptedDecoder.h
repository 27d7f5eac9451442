#pragma once

#include "Auralex/Models/Constants.h"
#include "Platform/Models/MLModel.h"
#include "Tests/Auralex/Text/SpeechMini.h"

#include <algorithm>
#include <functional>
#include <memory>

namespace auralex {

/// What a scripted network predicts in one step.
struct Prediction {
    int token = 0;
    float score = 20; ///< of this token; all others have 0
    int frame = 0;    ///< the audio frame in which the token is heard
};
/// Predicts the token that follows the one at this position. The prompt begins at position 0.
using Script = std::function<Prediction(int position)>;

/// A prompt has four tokens: the start, the language, the task, and either the time 0.00 or "no timestamps".
constexpr int promptLength = 4;
constexpr std::int64_t scriptedFrames = 50;                          ///< audio frames in a window
constexpr std::int64_t valuesPerFrame = 2, valuesPerCacheColumn = 3; // a real network has hundreds

/// Returns a script that writes this text after the prompt, and then the end token. If the text begins with a
/// time, this replaces the one in the prompt.
inline Script writing(const std::string& text, float score = 20) {
    const int textBegin = text.starts_with("<|") ? promptLength - 1 : promptLength;
    return [=, tokens = tokensOf(text + "<|endoftext|>")](int position) {
        const int next = std::clamp(position + 1 - textBegin, 0, static_cast<int>(tokens.size()) - 1);
        return Prediction{tokens[next], score};
    };
}

/// Returns a script that writes " one one one" without an end. `beforeEachStep` gets the position.
inline Script repeatingOneWord(std::function<void(int)> beforeEachStep = [](int) {}) {
    return [=, word = tokensOf(" one").front()](int position) {
        beforeEachStep(position);
        return Prediction{word};
    };
}

/// Returns a decoder whose network follows the script. Its cache has a column for each token, up to
/// `maxTokens`. The network fills the first column with the value 1, the second one with 2, and so on.
template<class Decoder = TextDecoder>
std::shared_ptr<Decoder> scriptedDecoder(Script script, std::int64_t maxTokens = Constants::maxTokenContext) {
    using platform::MLMultiArray;
    using enum platform::MLMultiArrayDataType;
    const auto tokenizer = SpeechMini::shared().tokenizer;
    constexpr int timestamps = 1501; // from 0.00 to 30.00 s, in steps of 0.02 s
    const std::int64_t vocabulary = tokenizer->specialTokens().timeTokenBegin + timestamps;
    const auto array = [](MLMultiArray::Shape shape, platform::MLMultiArrayDataType type) {
        return platform::MLFeatureDescription{.multiArrayConstraint = platform::MLMultiArrayConstraint{
                                                  .shape = std::move(shape), .dataType = type}};
    };
    platform::MLModelDescription description{
        .inputDescriptionsByName = {{"input_ids", array({1}, int32)},
                                    {"cache_length", array({1}, int32)},
                                    {"key_cache", array({1, valuesPerCacheColumn, 1, maxTokens}, float16)},
                                    {"value_cache", array({1, valuesPerCacheColumn, 1, maxTokens}, float16)},
                                    {"kv_cache_update_mask", array({1, maxTokens}, int32)},
                                    {"encoder_output_embeds",
                                     array({1, valuesPerFrame, 1, scriptedFrames}, float16)},
                                    {"decoder_key_padding_mask", array({1, maxTokens}, float16)}},
        .outputDescriptionsByName = {{"logits", array({1, 1, vocabulary}, float16)},
                                     {"key_cache_updates", array({1, valuesPerCacheColumn, 1, 1}, float16)},
                                     {"value_cache_updates", array({1, valuesPerCacheColumn, 1, 1}, float16)},
                                     {"alignment_heads_weights", array({1, scriptedFrames}, float16)}}};
    const auto predict = [=](const platform::MLFeatureProvider& input, const platform::MLState*,
                             const platform::MLPredictionOptions&) -> platform::MLModel::Features {
        const auto position = static_cast<int>((*input.multiArray("cache_length"))[0]);
        const Prediction predicted = script(position);
        const MLMultiArray logits({1, 1, vocabulary}, float16),
            column({1, valuesPerCacheColumn, 1, 1}, float16), alignment({1, scriptedFrames}, float16);
        logits.set(predicted.token, predicted.score);
        column.fill(position + 1); // never 0, which is the value of empty columns
        alignment.set(predicted.frame, 1);
        return std::make_shared<platform::MLDictionaryFeatureProvider>(
            std::map<std::string, platform::MLFeatureValue>{{"logits", logits},
                                                            {"key_cache_updates", column},
                                                            {"value_cache_updates", column},
                                                            {"alignment_heads_weights", alignment}});
    };
    auto decoder = std::make_shared<Decoder>();
    decoder->tokenizer = tokenizer;
    decoder->isModelMultilingual = true;
    decoder->setModel(platform::MLModel(std::move(description), predict));
    return decoder;
}

/// Returns an encoded window for the scripted decoder.
inline AudioEncoderOutputType scriptedWindow() {
    return platform::MLMultiArray({1, valuesPerFrame, 1, scriptedFrames},
                                  platform::MLMultiArrayDataType::float16);
}

} // namespace auralex
