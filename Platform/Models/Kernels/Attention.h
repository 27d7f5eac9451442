#pragma once

#include "Platform/Models/Kernels/Kernels.h"

namespace platform::network {

/// How the matrices of an attention are stored. They have one row for each position in a sequence or, if
/// transposed, one column.
struct AttentionLayout {
    bool queryIsTransposed = false, keyIsTransposed = false, valueIsTransposed = false,
         resultIsTransposed = false;
    float scale = 1; ///< factor for the products of queries and keys
    /// Whether "key" and "value" are the caches of a text decoder, in which the newest token is still
    /// missing. Its key and value are then the arguments "newest_key" and "newest_value". Two masks tell its
    /// position in the caches: "here" is 1 at this position and 0 at all others, and "elsewhere" is the
    /// reverse. So the key at position i is key[i] · elsewhere[i] + newest_key · here[i], and the same
    /// applies to values.
    bool cachesLackNewestToken = false;
};

/// The name of the operation that replaces all operations of an attention. Its arguments are those of
/// `prepareAttention` and the fields of `AttentionLayout` in snake case, such as "key_is_transposed". Only
/// `cachesLackNewestToken` has no argument: it is set if there is an argument "newest_key".
inline constexpr const char* fusedAttention = "_attention";

/// Returns the kernel of an attention, which computes softmax(query · keyᵀ · scale + mask) · value for each
/// index of the leading dimensions, called a head. The elements of query · keyᵀ are called scores. The kernel
/// processes a few queries at a time, so it doesn't need memory for all scores at once.
///
/// The arguments are "query", "key", "value" and optionally "attn_mask". With `layout.cachesLackNewestToken`,
/// "key" and "value" are caches, and there are also "newest_key", "newest_value" and the masks "here" and
/// "elsewhere".
Kernel prepareAttention(Call& call, const AttentionLayout& layout);

} // namespace platform::network
