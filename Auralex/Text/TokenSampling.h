#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <vector>

namespace auralex {

/// Chooses the next token. One decoding at a time.
class TokenSampling {
public:
    virtual ~TokenSampling() = default;
    /// Appends the next token and its log probability. True when the sequence has ended with it.
    virtual bool update(std::vector<int>& tokens, const platform::MLMultiArray& logits,
                        std::vector<float>& logProbs) = 0;
    /// Closes the sequence with the end token if it isn't.
    virtual void finalize(std::vector<int>& tokens, std::vector<float>& logProbs) = 0;
};

} // namespace auralex
