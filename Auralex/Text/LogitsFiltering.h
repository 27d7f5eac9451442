#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <vector>

namespace auralex {

/// Rules out certain tokens before the next token of a text is chosen.
class LogitsFiltering {
public:
    virtual ~LogitsFiltering() = default;
    /// Sets the scores of tokens that must not come next to minus infinity. `logits` has the shape [1, 1,
    /// number of tokens], and contains a float16 score for each token. `tokens` is the text so far. It begins
    /// with the prompt, the tokens that were given to the decoder.
    virtual void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const = 0;
};

} // namespace auralex
