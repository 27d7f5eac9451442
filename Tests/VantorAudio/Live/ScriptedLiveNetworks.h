#pragma once

#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Recognition/RnntDecoder.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <algorithm>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

/// Networks that hear a numbered word in every encoder frame that contains a click. They only count correctly
/// if the state that they returned is passed back. Any of them may fail at any time.
class ScriptedLiveNetworks {
public:
    using Array = scripted::Array;

    double failureRate = 0;
    int encoderRuns = 0, failures = 0;
    bool endsUtterance = false; ///< during silence

    void failRandomly() {
        if (std::uniform_real_distribution(0.0, 1.0)(random_) < failureRate && ++failures)
            throw std::runtime_error("broken");
    }

    /// Returns frames of `columns` mel frames each, beginning with column `first`. Each holds whether it is
    /// louder than `threshold`, and a unique number.
    Array frames(const Array& mel, int first, int columns, int count, float threshold) {
        Array frames({1, 2, count}, scripted::float32);
        for (int t = 0; t < count; ++t) {
            float loudest = -100;
            for (int column = first + t * columns; column < first + (t + 1) * columns; ++column)
                if (column < mel.shape()[2])
                    loudest = std::max(loudest, mel.data<float>()[60 * mel.shape()[2] + column]);
            frames.set({0, 0, t}, loudest > threshold ? 1 : 0);
            frames.set({0, 1, t}, ++frameCount_);
        }
        return frames;
    }

    /// With `tokens`, the network returns that many scores rather than its choice.
    vantor::RnntDecoder::Networks decoder(const vantor::RnntDecoder::Names& names, int blankId,
                                          int tokens = 0) {
        const auto features = scripted::features;
        return {
            {{},
             [this, names, features, blankId](const auto& input, const auto*, const auto&) {
                 failRandomly();
                 const Array hidden = *input.multiArray("h_in"), cell = *input.multiArray("c_in");
                 const int wordCount = int(hidden[0]);
                 EXPECT_EQ((*input.multiArray(names.tokenLength))[0], 1);
                 EXPECT_EQ((*input.multiArray(names.token))[0], wordCount == 0 ? blankId : wordCount);
                 EXPECT_EQ(cell[0], -wordCount);
                 Array step({1, 640, 1}, scripted::float32);
                 Array nextHidden = hidden.copy(), nextCell = cell.copy();
                 step.set(0, wordCount);
                 nextHidden.set(0, wordCount + 1);
                 nextCell.set(0, -wordCount - 1);
                 return features({{names.decoderOutput, step}, {"h_out", nextHidden}, {"c_out", nextCell}});
             }},
            {{}, [this, names, features, blankId, tokens](const auto& input, const auto*, const auto&) {
                 failRandomly();
                 const Array frame = *input.multiArray(names.encoderStep);
                 const int wordCount = int((*input.multiArray(names.decoderStep))[0]);
                 int choice = blankId;
                 if (frame[0] == 1 && frame[1] != lastFrame_) {
                     lastFrame_ = int(frame[1]);
                     choice = wordCount + 1;
                 } else if (frame[0] == 0 && endsUtterance) {
                     choice = 1024;
                 }
                 if (tokens == 0)
                     return features({{names.jointOutput, Array::ofInts({1}, {choice})},
                                      {"token_prob", Array::ofFloats({1}, {0.75f})}});
                 Array scores({1, 1, 1, tokens}, scripted::float32);
                 scores.set(choice, 3);
                 return features({{names.jointOutput, scores}});
             }}};
    }

    static vantor::TokenPieces vocabulary() {
        vantor::TokenPieces pieces;
        for (int i = 1; i < 200; ++i) pieces[i] = "▁w" + std::to_string(i);
        return pieces;
    }
    /// Returns "w1 w2 …".
    static std::string words(std::size_t count) {
        std::string text;
        for (std::size_t i = 1; i <= count; ++i) text += (i > 1 ? " w" : "w") + std::to_string(i);
        return text;
    }
    /// Returns silence with a click in each of these frames of 80 ms.
    static std::vector<float> clicks(const std::vector<int>& frames, std::size_t samples) {
        std::vector<float> sound(samples);
        for (const int frame : frames)
            for (int i = 240; i < 400; ++i) sound[std::size_t(frame * 1280 + i)] = i % 3 == 0 ? 0.5f : -0.5f;
        return sound;
    }

private:
    std::mt19937 random_{11};
    int frameCount_ = 0, lastFrame_ = 0;
};
