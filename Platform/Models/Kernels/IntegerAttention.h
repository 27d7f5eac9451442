#pragma once

#include "Platform/Models/Kernels/EightBitProducts.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/IntegerSums.h"

#include <cstddef>
#include <cstdint>

namespace platform::network {

/// Computes an attention, softmax(scale · query · keyᵀ) · value, with products of 16-bit integers. This is
/// faster than single precision if there are many queries. It needs an `IntegerFunctions`.
///
/// Each call handles one head. First pack the keys and values of the head, then call `attend` for its
/// queries.
class IntegerAttention {
public:
    /// `keys` is the number of keys. `depth` is the width of queries and keys, and `width` that of values.
    IntegerAttention(std::int64_t keys, std::int64_t depth, std::int64_t width, float scale);

    /// Whether the processor supports this class, and these sizes make it worth it.
    static bool isWorthIt(std::int64_t queries, std::int64_t keys, std::int64_t depth);

    /// Returns the size in bytes of a head's packed keys and values.
    std::size_t packedBytes() const;
    /// These two fill the same memory of `packedBytes()`, and may run at the same time. `keys` has one row
    /// per key, `values` one column per key.
    void packKeys(const Matrix& keys, void* packed) const;
    void packValues(const Matrix& values, void* packed) const;

    static constexpr std::int64_t maxQueries = 64; ///< for one call of `attend`
    /// Computes the results of `count` queries. `queries` and `result` have one column per query.
    void attend(const void* packed, const Matrix& queries, std::int64_t count,
                const OutputMatrix& result) const;

private:
    struct Packed;
    Packed layoutIn(const void* memory) const;

    const IntegerFunctions* unit_;
    std::int64_t keys_, depth_, width_, chunks_;
    float scale_;
};

} // namespace platform::network
