#pragma once

#include "Platform/Models/Kernels/EightBitProducts.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/IntegerSums.h"

#include <cstddef>
#include <cstdint>

namespace platform::network {

/// Computes softmax(scale · query · keyᵀ) · value for one head and many queries, with products of 16-bit
/// numbers. Needs an `IntegerUnit`.
class IntegerAttention {
public:
    /// `depth` is the width of queries and keys.
    IntegerAttention(std::int64_t keys, std::int64_t depth, std::int64_t width, float scale);

    /// Whether this works for the given sizes and is worth it.
    static bool isWorthIt(std::int64_t queries, std::int64_t keys, std::int64_t depth);

    /// The size in bytes of a head's keys and values after packing.
    std::size_t packedBytes() const;
    /// `keys` is keys × depth, `values` is width × keys. Both functions may run at the same time.
    void packKeys(const Matrix& keys, void* packed) const;
    void packValues(const Matrix& values, void* packed) const;

    static constexpr std::int64_t maxQueries = 64;
    /// `queries` is depth × count. Column i of the result is for query i.
    void attend(const void* packed, const Matrix& queries, std::int64_t count,
                const OutputMatrix& result) const;

private:
    struct Packed;
    Packed layoutIn(const void* memory) const;

    const IntegerUnit* unit_;
    std::int64_t keys_, depth_, width_, chunks_;
    float scale_;
};

} // namespace platform::network
