#pragma once

#include "Platform/Models/Kernels/Kernels.h"

namespace platform::network {

/// How the operands of an attention lie in memory: one row a place, or transposed, one column a place.
struct AttentionForm {
    bool queryIsTransposed = false, keyIsTransposed = false, valueIsTransposed = false,
         resultIsTransposed = false;
    float scale = 1;
    /// Whether the key and value of one more place come apart from the others: "newest_key" and
    /// "newest_value". The others count as much as "elsewhere" says, and this one as "here" says.
    bool hasNewest = false;
};

/// The operation that stands for a whole attention once it is fused. Each field of `AttentionForm` is an
/// argument.
inline constexpr const char* fusedAttention = "_attention";

/// softmax(query · keyᵀ · scale + mask) · value for every leading index, without ever holding all the scores.
/// Arguments "query", "key", "value" and perhaps "attn_mask".
Kernel prepareAttention(Call& call, const AttentionForm& form);

} // namespace platform::network
