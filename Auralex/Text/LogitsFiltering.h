#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <vector>

namespace auralex {

/// Rules out tokens before one is chosen.
class LogitsFiltering {
public:
    virtual ~LogitsFiltering() = default;
    /// Sets the scores of tokens that must not come next to minus infinity, in place. `logits` is [1, 1, V]
    /// of float16; `tokens` is the window's sequence so far, including the forced prompt.
    virtual void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const = 0;
};

} // namespace auralex
