#pragma once

#include "Auralex/Models/DecodingOptions.h"
#include "Auralex/Text/TokenSampling.h"
#include "Platform/Models/Float16.h"

namespace auralex {

/// Chooses the likeliest token at temperature 0. At higher temperatures, draws one of the `topK` likeliest
/// tokens, each with its own probability.
class GreedyTokenSampler : public TokenSampling {
public:
    GreedyTokenSampler(platform::Float16 temperature, int eotToken, const DecodingOptions& decodingOptions)
        : temperature(temperature), eotToken(eotToken), topK(decodingOptions.topK) {}

    /// Throws WhisperError (`decodingFailed`) if no token has a probability.
    SamplingResult update(const std::vector<int>& tokens, const platform::MLMultiArray& logits,
                          const std::vector<float>& logProbs) override;
    void finalize(std::vector<int>& tokens, std::vector<float>& logProbs) override;

    platform::Float16 temperature;
    int eotToken;
    int topK;
};

} // namespace auralex
