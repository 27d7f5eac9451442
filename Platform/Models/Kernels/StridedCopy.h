#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace platform::network {

/// Copies a block of elements with any number of dimensions. Source and destination each have their own step
/// in each dimension, which is the distance between neighbours. So this class can transpose, slice, join and
/// repeat. Steps may be negative; a step of 0 in the source repeats an element.
class StridedCopy {
public:
    StridedCopy() = default;
    StridedCopy(const Shape& sizes, const Shape& fromSteps, const Shape& toSteps);

    /// `from` and `to` point to the first element of the block.
    void run(const AnyElement* from, AnyElement* to) const;

private:
    struct Dimension {
        std::int64_t size = 1;
        std::int64_t fromStep = 0, toStep = 0; ///< in the source and in the destination
    };
    // There is a loop for each dimension. The two innermost loops copy a matrix.
    Dimension columns_;            ///< the innermost loop, with the smallest step in the destination
    Dimension rows_;               ///< the loop around it, with the smallest step in the source
    std::vector<Dimension> outer_; ///< all other loops, from the outside in
    bool isEmpty_ = true;
};

} // namespace platform::network
