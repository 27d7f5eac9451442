#pragma once

#include "Auralex/Models/DecodingOptions.h"
#include "Auralex/Text/TokenSampling.h"
#include "Platform/Models/Float16.h"

namespace auralex {

/// Chooses the next token of a text. At temperature 0, it is the likeliest one. At higher temperatures,
/// despite the class's name, it is drawn at random from the `topK` likeliest tokens.
class GreedyTokenSampler : public TokenSampling {
public:
    GreedyTokenSampler(platform::Float16 temperature, int eotToken, const DecodingOptions& decodingOptions)
        : temperature(temperature), eotToken(eotToken), topK(decodingOptions.topK) {}

    /// Returns the chosen token. Throws WhisperError (`decodingFailed`) if all tokens are ruled out or a
    /// score is NaN.
    SamplingResult update(const std::vector<int>& tokens, const platform::MLMultiArray& logits,
                          const std::vector<float>& logProbs) override;
    void finalize(std::vector<int>& tokens, std::vector<float>& logProbs) override;

    platform::Float16 temperature;
    int eotToken;
    int topK;
};

} // namespace auralex
