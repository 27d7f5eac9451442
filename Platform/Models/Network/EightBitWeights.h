#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace platform::network {

/// The constants of a function that can be held in 8 bits: large weights that only products and row lookups
/// read. Those whose columns a product sums up are transposed.
class EightBitWeights {
public:
    /// `minWidth` is the minimum number of rows and of columns; 0 selects nothing.
    EightBitWeights(const Function& function, std::int64_t minWidth);

    bool contains(ValueIndex value) const { return use_[value] != Use::other; }
    bool isTransposed(ValueIndex value) const { return use_[value] == Use::columns; }

    /// Makes such a constant from its elements. `shape` is its shape in the program.
    std::shared_ptr<const Constant> make(ValueIndex value, const Shape& shape,
                                         const Kernel::Pieces& elements) const;
    /// Adjusts the products to the transposed weights.
    void adaptProducts(Function& function) const;

private:
    enum class Use { other, rows, columns };
    std::vector<Use> use_;
};

} // namespace platform::network
