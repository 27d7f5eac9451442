#pragma once

#include "Platform/Models/Program/Program.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace platform::network {

/// Copies a block of elements with arbitrary steps in each dimension of source and destination: the common
/// loop of transposing, slicing, joining and repeating. Steps may be negative and, in the source, 0.
class StridedCopy {
public:
    StridedCopy() = default;
    StridedCopy(const Shape& sizes, const Shape& fromSteps, const Shape& toSteps);

    /// Both point to the first element of the block; every element takes four bytes.
    void run(const std::int32_t* from, std::int32_t* to) const;

private:
    struct Dimension {
        std::int64_t size = 1;
        std::int64_t from = 0;
        std::int64_t to = 0;
    };
    std::vector<Dimension> outer_; ///< the last one changes fastest
    /// The two innermost loops; `column_` writes adjacent elements if any dimension does.
    Dimension row_, column_;
    bool isEmpty_ = true;
};

} // namespace platform::network
