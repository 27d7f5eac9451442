#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <vector>

namespace auralex {

struct SamplingResult {
    int token = 0;
    float logProb = 0;
    bool completed = false; ///< the sequence ends with this token
};

/// Chooses the next token. One decoding at a time.
class TokenSampling {
public:
    virtual ~TokenSampling() = default;
    /// Returns the token that follows `tokens`. `logits` is a float16 score for each token of the vocabulary.
    virtual SamplingResult update(const std::vector<int>& tokens, const platform::MLMultiArray& logits,
                                  const std::vector<float>& logProbs) = 0;
    /// Appends the end token if the sequence doesn't end with it.
    virtual void finalize(std::vector<int>& tokens, std::vector<float>& logProbs) = 0;
};

} // namespace auralex
