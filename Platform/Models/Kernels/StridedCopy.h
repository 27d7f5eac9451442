#pragma once

#include "Platform/Models/Program/Program.h"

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

    /// `from` and `to` point to the first element of the block. Every element takes four bytes.
    void run(const std::int32_t* from, std::int32_t* to) const;

private:
    struct Dimension {
        std::int64_t size = 1;
        std::int64_t from = 0; ///< step in the source
        std::int64_t to = 0;   ///< step in the destination
    };
    std::vector<Dimension> outer_; ///< all other dimensions; the last one changes fastest
    /// The two innermost loops; `column_` writes adjacent elements if any dimension does.
    Dimension row_, column_;
    bool isEmpty_ = true;
};

} // namespace platform::network
