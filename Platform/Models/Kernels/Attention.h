#pragma once

#include "Platform/Models/Kernels/Kernels.h"

namespace platform::network {

/// How the matrices of an attention are stored. They have one row for each position in a sequence or, if
/// transposed, one column.
struct AttentionLayout {
    bool queryIsTransposed = false, keyIsTransposed = false, valueIsTransposed = false,
         resultIsTransposed = false;
    float scale = 1; ///< factor for the products of queries and keys
    /// Whether the newest key and value are separate arguments, which the kernel inserts. The key at position
    /// i is then key[i] · elsewhere[i] + newest_key · here[i], and the same applies to the value. Normally
    /// `here` is 1 at the newest position and 0 at all others, and `elsewhere` is the reverse.
    bool newestTokenIsSeparate = false;
};

/// The name of the operation that replaces all operations of an attention. Its arguments are those of
/// `prepareAttention` and the fields of `AttentionLayout` in snake case, such as "key_is_transposed". Only
/// `newestTokenIsSeparate` has no argument: it is set if there is an argument "here".
inline constexpr const char* fusedAttention = "_attention";

/// Returns the kernel of an attention, which computes softmax(query · keyᵀ · scale + mask) · value. It does
/// so for each index of the leading dimensions, called a head. It processes a few queries at a time, so it
/// doesn't need memory for all scores at once.
///
/// The arguments are "query", "key", "value" and optionally "attn_mask". If `newestTokenIsSeparate` is set,
/// there are also "newest_key", "newest_value", "elsewhere" and "here".
Kernel prepareAttention(Call& call, const AttentionLayout& layout);

} // namespace platform::network
