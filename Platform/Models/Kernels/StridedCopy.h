#pragma once

#include "Platform/Models/Program/Program.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace platform::network {

/// Copies a box of elements whose dimensions lie any steps apart on both sides: the one loop behind
/// transposing, slicing, joining and repeating. Steps may be negative, and 0 on the reading side.
class StridedCopy {
public:
    StridedCopy() = default;
    StridedCopy(const Shape& sizes, const Shape& fromSteps, const Shape& toSteps);

    /// Both point at the first element of the box; every element takes four bytes.
    void run(const std::int32_t* from, std::int32_t* to) const;

private:
    struct Dimension {
        std::int64_t size = 1;
        std::int64_t from = 0;
        std::int64_t to = 0;
    };
    std::vector<Dimension> outer_; ///< the last one changes fastest
    /// The two innermost loops; `column_` writes neighbouring elements if any dimension does.
    Dimension row_, column_;
    bool isEmpty_ = true;
};

} // namespace platform::network
