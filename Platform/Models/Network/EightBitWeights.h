#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace platform::network {

/// Which constants of a function are weights of products alone, and large enough to be held in 8 bits.
class EightBitWeights {
public:
    /// `narrowest` is the least number of rows and of columns; 0 leaves out everything.
    EightBitWeights(const Function& function, std::int64_t narrowest);

    bool contain(ValueIndex value) const { return isWeight_[value]; }

    /// Elements of the shape [rows, ...] as such a constant.
    static std::shared_ptr<const Constant> make(const Shape& shape, const Kernel::Pieces& elements);

private:
    std::vector<bool> isWeight_;
};

} // namespace platform::network
