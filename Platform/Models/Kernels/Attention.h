#pragma once

#include "Platform/Models/Kernels/Kernels.h"

namespace platform::network {

/// The memory layout of an attention's operands: one row per position or, if transposed, one column.
struct AttentionLayout {
    bool queryIsTransposed = false, keyIsTransposed = false, valueIsTransposed = false,
         resultIsTransposed = false;
    float scale = 1;
    /// Whether the newest key and value are separate arguments, "newest_key" and "newest_value". The key at
    /// position i is then key · elsewhere[i] + newest_key · here[i]; likewise the value.
    bool hasNewest = false;
};

/// The operation into which a whole attention is fused. Its arguments are those of `prepareAttention` and the
/// fields of `AttentionLayout`, except `hasNewest`.
inline constexpr const char* fusedAttention = "_attention";

/// Prepares softmax(query · keyᵀ · scale + mask) · value for every leading index, without ever storing all
/// scores. The arguments are "query", "key", "value" and optionally "attn_mask".
Kernel prepareAttention(Call& call, const AttentionLayout& layout);

} // namespace platform::network
