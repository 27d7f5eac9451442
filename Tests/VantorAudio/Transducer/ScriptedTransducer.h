#pragma once

#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Recognition/ASRConstants.h"

#include <deque>
#include <vector>

/// The two small networks of a transducer. They answer from a list, and are as strict about their inputs as
/// the real ones.
class ScriptedTransducer {
public:
    using Array = scripted::Array;
    struct Answer {
        int token, duration;
        float probability = 1;
        std::vector<int> topKIds = {};
        std::vector<float> topKLogits = {};
    };

    /// After the end of the list, the answers are blanks that last one frame.
    std::deque<Answer> answers;
    std::vector<int> framesRead; ///< by the joint network
    std::vector<int> tokensFed;  ///< to the prediction network
    int blankId = 1024;
    int layers = 2;
    int width = 1024;

    /// Returns an encoder's output. Each frame holds its own number.
    static Array frames(int count, int width = 1024) {
        Array array({1, width, count}, scripted::float32);
        for (int i = 0; i < count; ++i) array.set({0, 0, i}, i);
        return array;
    }

    platform::MLModel decoder() {
        return {
            scripted::description(
                {{"targets", {{1, 1}, scripted::int32}},
                 {"target_length", {{1}, scripted::int32}},
                 {"h_in", {{layers, 1, 640}}},
                 {"c_in", {{layers, 1, 640}}}},
                {{"decoder", {{1, 640, 1}}}, {"h_out", {{layers, 1, 640}}}, {"c_out", {{layers, 1, 640}}}}),
            [this](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                const Array token = *input.multiArray("targets");
                EXPECT_EQ((*input.multiArray("target_length"))[0], 1);
                tokensFed.push_back(int(token[0]));
                // The state counts the tokens that were fed. The prediction is just this token's id.
                const auto nextState = [&](const char* name) {
                    const Array state = input.multiArray(name)->copy();
                    EXPECT_EQ(state.shape(), (Array::Shape{layers, 1, 640}));
                    state.set(0, state[0] + 1);
                    return state;
                };
                const Array prediction({1, 640, 1}, scripted::float32);
                prediction.set(0, token[0]);
                return scripted::features(
                    {{"decoder", prediction}, {"h_out", nextState("h_in")}, {"c_out", nextState("c_in")}});
            }};
    }

    platform::MLModel joint() {
        return {scripted::description({{"encoder_step", {{1, width, 1}}}, {"decoder_step", {{1, 640, 1}}}},
                                      {{"token_id", {{1, 1, 1}, scripted::int32}},
                                       {"token_prob", {{1, 1, 1}}},
                                       {"duration", {{1, 1, 1}, scripted::int32}}}),
                [this](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                    const Array frame = *input.multiArray("encoder_step");
                    EXPECT_EQ(frame.shape(), (Array::Shape{1, width, 1}));
                    framesRead.push_back(int(frame[0]));
                    const Array prediction = *input.multiArray("decoder_step");
                    EXPECT_EQ(prediction[0], tokensFed.back()) << "not from the last token";
                    Answer answer{blankId, 1};
                    if (!answers.empty()) {
                        answer = answers.front();
                        answers.pop_front();
                    }
                    scripted::Answer output{{"token_id", Array::ofInts({1, 1, 1}, {answer.token})},
                                            {"token_prob", Array::ofFloats({1, 1, 1}, {answer.probability})},
                                            {"duration", Array::ofInts({1, 1, 1}, {answer.duration})}};
                    if (!answer.topKIds.empty())
                        output.emplace("top_k_ids",
                                       Array::ofInts({std::int64_t(answer.topKIds.size())}, answer.topKIds));
                    if (!answer.topKLogits.empty())
                        output.emplace(
                            "top_k_logits",
                            Array::ofFloats({std::int64_t(answer.topKLogits.size())}, answer.topKLogits));
                    return scripted::features(std::move(output));
                }};
    }
};
