#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace platform::network {

/// Finds the weights of a model's function that can be held in 8 bits, and converts them. These are large
/// constant matrices that the function multiplies by others. It may also look up their rows, but must not use
/// them in any other way. Weights that a product reads column by column are transposed.
class EightBitWeights {
public:
    /// Selects weights with at least `minMatrixWidth` rows and columns; none if it is 0.
    EightBitWeights(const Function& function, std::int64_t minMatrixWidth);

    bool selects(ValueIndex value) const { return storage_[value] != Storage::unchanged; }
    bool isTransposed(ValueIndex value) const { return storage_[value] == Storage::byColumn; }

    /// Converts a value's elements to an 8-bit constant. `shape` is the value's shape in the program.
    std::shared_ptr<const Constant> make(ValueIndex value, const Shape& shape,
                                         const Kernel::ComputePiece& readElements) const;
    /// Adapts the settings `transpose_x` and `transpose_y` of the products whose weights are now transposed.
    void updateTransposeSettings(Function& function) const;

private:
    /// How a value is stored if it is a constant: as it was, or in 8 bits, row by row or column by column.
    enum class Storage { unchanged, byRow, byColumn };
    std::vector<Storage> storage_; ///< one per value
};

} // namespace platform::network
