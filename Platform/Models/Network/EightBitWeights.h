#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace platform::network {

/// Which constants of a function are weights of products alone, and large enough to be held in 8 bits. Of
/// those whose columns a product adds up, rows and columns are exchanged.
class EightBitWeights {
public:
    /// `narrowest` is the least number of rows and of columns; 0 leaves out everything.
    EightBitWeights(const Function& function, std::int64_t narrowest);

    bool contain(ValueIndex value) const { return use_[value] != Use::other; }
    bool exchange(ValueIndex value) const { return use_[value] == Use::columns; }

    /// Such a constant, from its elements in the shape that the program gives it.
    std::shared_ptr<const Constant> make(ValueIndex value, const Shape& shape,
                                         const Kernel::Pieces& elements) const;
    /// Tells products of what was exchanged.
    void adapt(Function& function) const;

private:
    enum class Use { other, rows, columns };
    std::vector<Use> use_;
};

} // namespace platform::network
