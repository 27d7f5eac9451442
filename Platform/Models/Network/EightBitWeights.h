#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace platform::network {

/// Finds the weights of a function that can be held in 8 bits, and converts them. These are large constants
/// that are multiplied by other matrices. Their rows may also be looked up, but nothing else may read them.
/// Weights that a product reads column by column are transposed.
class EightBitWeights {
public:
    /// Selects weights with at least `minWidth` rows and columns; none if it is 0.
    EightBitWeights(const Function& function, std::int64_t minWidth);

    bool contains(ValueIndex value) const { return use_[value] != Use::other; }
    bool isTransposed(ValueIndex value) const { return use_[value] == Use::columns; }

    /// Converts a value's elements to an 8-bit constant. `shape` is the value's shape in the program.
    std::shared_ptr<const Constant> make(ValueIndex value, const Shape& shape,
                                         const Kernel::ComputePiece& elements) const;
    /// Adjusts the products that read transposed weights.
    void adaptProducts(Function& function) const;

private:
    /// How operations read a value: row by row, column by column, or in another way, which rules out 8 bits.
    enum class Use { other, rows, columns };
    std::vector<Use> use_;
};

} // namespace platform::network
