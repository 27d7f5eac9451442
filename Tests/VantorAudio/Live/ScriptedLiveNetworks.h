#pragma once

#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Recognition/RnntDecoder.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <algorithm>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

/// Networks that hear a word in every encoder frame that contains a click: w1, w2 and so on. They only count
/// correctly if the state that they returned is passed back. Any of them may fail at any time.
class ScriptedLiveNetworks {
public:
    using Array = scripted::Array;

    double failureRate = 0;
    int encoderRuns = 0, failures = 0;
    bool silenceEndsUtterance = false; ///< whether silent frames yield the token `endOfUtterance`
    static constexpr int endOfUtterance = 1024;

    void failRandomly() {
        if (std::uniform_real_distribution(0.0, 1.0)(random_) >= failureRate) return;
        ++failures;
        throw std::runtime_error("broken");
    }

    struct FrameOptions {
        int frameCount;
        int melFramesPerFrame = 8;
        int firstMelFrame = 0; ///< those before it are only context
    };
    /// Returns an encoder's output. Each frame holds whether there is a click in it, and a unique number.
    Array frames(const Array& mel, const FrameOptions& options) {
        const int melFrameCount = int(mel.shape()[2]);
        constexpr int band = 60; // one of those in which a click is louder than silence
        const float* const loudness = mel.data<float>() + band * melFrameCount;
        const float silence = *std::min_element(loudness, loudness + melFrameCount);
        Array frames({1, 2, options.frameCount}, scripted::float32);
        for (int t = 0; t < options.frameCount; ++t) {
            const int start = options.firstMelFrame + t * options.melFramesPerFrame,
                      end = std::min(start + options.melFramesPerFrame, melFrameCount);
            const float loudest = *std::max_element(loudness + start, loudness + end);
            frames.set({0, 0, t}, loudest > silence + 1 ? 1 : 0);
            frames.set({0, 1, t}, ++frameCount_);
        }
        return frames;
    }

    /// Returns the networks that turn the encoder's frames into tokens: 1 for the first click, 2 for the
    /// next, and so on. With `scoreCount`, the joint network returns the scores of that many tokens instead
    /// of the best token.
    vantor::RnntDecoder::Networks decoder(const vantor::RnntDecoder::Names& names, int blankId,
                                          int scoreCount = 0) {
        const auto features = scripted::features;
        return {
            {{},
             [this, names, features, blankId](const auto& input, const auto*, const auto&) {
                 failRandomly();
                 const Array hidden = *input.multiArray("h_in"), cell = *input.multiArray("c_in");
                 const int wordsBefore = int(hidden[0]); // both states count the words, one of them downwards
                 EXPECT_EQ((*input.multiArray(names.tokenLength))[0], 1);
                 EXPECT_EQ((*input.multiArray(names.token))[0], wordsBefore == 0 ? blankId : wordsBefore);
                 EXPECT_EQ(cell[0], -wordsBefore);
                 Array step({1, 640, 1}, scripted::float32);
                 Array nextHidden = hidden.copy(), nextCell = cell.copy();
                 step.set(0, wordsBefore);
                 nextHidden.set(0, wordsBefore + 1);
                 nextCell.set(0, -wordsBefore - 1);
                 return features({{names.decoderOutput, step}, {"h_out", nextHidden}, {"c_out", nextCell}});
             }},
            {{}, [this, names, features, blankId, scoreCount](const auto& input, const auto*, const auto&) {
                 failRandomly();
                 const Array frame = *input.multiArray(names.encoderStep);
                 const bool hasClick = frame[0] == 1;
                 const int frameNumber = int(frame[1]);
                 const int wordsBefore = int((*input.multiArray(names.decoderStep))[0]);
                 int token = blankId;
                 if (hasClick && frameNumber != lastClick_) {
                     lastClick_ = frameNumber;
                     token = wordsBefore + 1; // the next word's number
                 } else if (!hasClick && silenceEndsUtterance) {
                     token = endOfUtterance;
                 }
                 if (scoreCount == 0)
                     return features({{names.jointOutput, Array::ofInts({1}, {token})},
                                      {"token_prob", Array::ofFloats({1}, {0.75f})}});
                 Array scores({1, 1, 1, scoreCount}, scripted::float32);
                 scores.set(token, 3);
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
        constexpr int start = 240, end = 400; // far enough from the neighbouring frames
        for (const int frame : frames)
            for (int i = start; i < end; ++i)
                sound[std::size_t(frame * 1280 + i)] = i % 3 == 0 ? 0.5f : -0.5f;
        return sound;
    }

private:
    std::mt19937 random_{11};
    int frameCount_ = 0;
    int lastClick_ = 0; ///< number of the last frame in which a word was heard
};
