#pragma once

#include "Platform/Models/MLModel.h"
#include "VantorAudio/Recognition/ASRConstants.h"

#include <gtest/gtest.h>

#include <deque>
#include <vector>

/// The two small networks of a transducer with answers from a list, as strict about what they are given as
/// the real ones. Encoder frames hold their own number.
class ScriptedTransducer {
public:
    struct Answer {
        int token, duration;
        float probability = 1;
        std::vector<int> topKIds = {};
        std::vector<float> topKLogits = {};
    };

    /// Blanks of one frame when the list is at its end.
    std::deque<Answer> answers;
    std::vector<int> framesRead; ///< by the joint network
    std::vector<int> tokensFed;  ///< to the prediction network
    int blankId = 1024;
    int layers = 2;
    int width = 1024;

    static platform::MLMultiArray frames(int count, int width = 1024) {
        platform::MLMultiArray array({1, width, count}, platform::MLMultiArrayDataType::float32);
        for (int i = 0; i < count; ++i) array.set({0, 0, i}, i);
        return array;
    }

    platform::MLModel decoder() {
        return {
            describe({{"targets", {1, 1}, int32},
                      {"target_length", {1}, int32},
                      {"h_in", {layers, 1, 640}, float32},
                      {"c_in", {layers, 1, 640}, float32}},
                     {{"decoder", {1, 640, 1}, float32},
                      {"h_out", {layers, 1, 640}, float32},
                      {"c_out", {layers, 1, 640}, float32}}),
            [this](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                const Array token = *input.multiArray("targets");
                EXPECT_EQ((*input.multiArray("target_length"))[0], 1);
                tokensFed.push_back(int(token[0]));
                // The state counts the tokens; the projection tells the last one.
                const auto next = [&](const char* name) {
                    const Array state = input.multiArray(name)->copy();
                    EXPECT_EQ(state.shape(), (Array::Shape{layers, 1, 640}));
                    state.set(0, state[0] + 1);
                    return state;
                };
                const Array projection({1, 640, 1}, float32);
                projection.set(0, token[0]);
                return features({{"decoder", projection}, {"h_out", next("h_in")}, {"c_out", next("c_in")}});
            }};
    }

    platform::MLModel joint() {
        return {describe({{"encoder_step", {1, width, 1}, float32}, {"decoder_step", {1, 640, 1}, float32}},
                         {{"token_id", {1, 1, 1}, int32},
                          {"token_prob", {1, 1, 1}, float32},
                          {"duration", {1, 1, 1}, int32}}),
                [this](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                    const Array frame = *input.multiArray("encoder_step");
                    EXPECT_EQ(frame.shape(), (Array::Shape{1, width, 1}));
                    framesRead.push_back(int(frame[0]));
                    EXPECT_EQ((*input.multiArray("decoder_step"))[0], tokensFed.back());
                    Answer answer{blankId, 1};
                    if (!answers.empty()) {
                        answer = answers.front();
                        answers.pop_front();
                    }
                    std::map<std::string, platform::MLFeatureValue> output{
                        {"token_id", Array::ofInts({1, 1, 1}, {answer.token})},
                        {"token_prob", Array::ofFloats({1, 1, 1}, {answer.probability})},
                        {"duration", Array::ofInts({1, 1, 1}, {answer.duration})}};
                    if (!answer.topKIds.empty())
                        output.emplace("top_k_ids",
                                       Array::ofInts({std::int64_t(answer.topKIds.size())}, answer.topKIds));
                    if (!answer.topKLogits.empty())
                        output.emplace(
                            "top_k_logits",
                            Array::ofFloats({std::int64_t(answer.topKLogits.size())}, answer.topKLogits));
                    return features(std::move(output));
                }};
    }

    using Array = platform::MLMultiArray;
    static constexpr auto int32 = platform::MLMultiArrayDataType::int32;
    static constexpr auto float32 = platform::MLMultiArrayDataType::float32;

    struct Port {
        std::string name;
        Array::Shape shape;
        platform::MLMultiArrayDataType type;
    };
    static platform::MLModelDescription describe(const std::vector<Port>& inputs,
                                                 const std::vector<Port>& outputs) {
        const auto described = [](const std::vector<Port>& ports) {
            std::map<std::string, platform::MLFeatureDescription> map;
            for (const Port& port : ports)
                map[port.name].multiArrayConstraint = platform::MLMultiArrayConstraint{port.shape, port.type};
            return map;
        };
        return {.inputDescriptionsByName = described(inputs), .outputDescriptionsByName = described(outputs)};
    }
    static platform::MLModel::Features features(std::map<std::string, platform::MLFeatureValue> values) {
        return std::make_shared<platform::MLDictionaryFeatureProvider>(std::move(values));
    }
};
