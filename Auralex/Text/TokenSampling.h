#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <vector>

namespace auralex {

struct SamplingResult {
    int token = 0;
    float logProb = 0;      ///< logarithm of the token's probability
    bool completed = false; ///< whether the text ends with this token
};

/// Chooses the next token of a text. Serves one decoding at a time.
class TokenSampling {
public:
    virtual ~TokenSampling() = default;
    /// Despite the name, only chooses and returns the token that follows `tokens`. `logits` has a float16
    /// score for each possible token.
    virtual SamplingResult update(const std::vector<int>& tokens, const platform::MLMultiArray& logits,
                                  const std::vector<float>& logProbs) = 0;
    /// Appends the end token if the text doesn't end with it yet.
    virtual void finalize(std::vector<int>& tokens, std::vector<float>& logProbs) = 0;
};

} // namespace auralex
