#pragma once

#include "Platform/Models/Kernels/EightBitProducts.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/IntegerSums.h"

#include <cstddef>
#include <cstdint>

namespace platform::network {

/// Computes an attention, softmax(scale · query · keyᵀ) · value, with products of 16-bit integers. This is
/// faster than single precision if there are many queries. It needs `IntegerFunctions`.
///
/// An object serves all heads, one after the other or in parallel. First pack the keys and values of a head,
/// then call `attend` for its queries, up to 64 at a time.
class IntegerAttention {
public:
    /// Queries and keys have `keyWidth` elements each, values `valueWidth`.
    IntegerAttention(std::int64_t keyCount, std::int64_t keyWidth, std::int64_t valueWidth, float scale);

    /// Whether the processor supports this class, and these sizes make it worth it.
    static bool isWorthIt(std::int64_t queries, std::int64_t keys, std::int64_t keyWidth);

    /// Returns the size in bytes of a head's packed keys and values.
    std::size_t packedBytes() const;
    /// These write the keys and the values of a head to `packed`, which has `packedBytes()`. Each has a part
    /// of this memory for itself, so they may run at the same time. `keys` has one row per key, `values` one
    /// column per key.
    void packKeys(const Matrix& keys, void* packed) const;
    void packValues(const Matrix& values, void* packed) const;

    static constexpr std::int64_t maxQueries = 64; ///< for one call of `attend`
    /// Computes the results of `count` queries. `queries` and `result` have one column per query.
    void attend(const void* packed, const Matrix& queries, std::int64_t count,
                const OutputMatrix& result) const;

private:
    struct Packed;
    Packed layoutIn(const void* memory) const;
    /// The rows of the packed values, which have one column per key. The last row has only ones, see
    /// `Packed`.
    std::int64_t valueRows() const { return valueWidth_ + 1; }

    const IntegerFunctions* functions_;
    std::int64_t keyCount_, keyWidth_, valueWidth_, chunkCount_;
    float scale_;
};

} // namespace platform::network
