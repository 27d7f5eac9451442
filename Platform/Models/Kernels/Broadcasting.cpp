#include "Platform/Models/Kernels/Broadcasting.h"

#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>

namespace platform::network {

Shape broadcastShape(const Call& call, const Shape& a, const Shape& b) {
    const bool bIsLonger = a.size() < b.size();
    const Shape &longer = bIsLonger ? b : a, &shorter = bIsLonger ? a : b;
    Shape result = longer;
    for (std::size_t i = 0; i < shorter.size(); ++i) {
        std::int64_t& size = result[longer.size() - shorter.size() + i];
        if (size == 1)
            size = shorter[i];
        else if (shorter[i] != 1 && shorter[i] != size)
            call.refuse("its operands have incompatible shapes");
    }
    return result;
}

std::vector<std::int64_t> blockOffsets(const Shape& larger, const Shape& original, std::int64_t blockSize) {
    // The distance in memory between neighbouring blocks, for each dimension of `larger`. Where broadcasting
    // repeats a block, the distance is 0. The dimensions of `original` are the last ones of `larger`.
    Shape steps(larger.size(), 0);
    std::int64_t step = blockSize;
    for (std::size_t i = original.size(); i-- > 0;) {
        if (original[i] != 1) steps[larger.size() - original.size() + i] = step;
        step *= original[i];
    }
    const std::int64_t count = checkedProduct(larger);
    std::vector<std::int64_t> offsets(static_cast<std::size_t>(count), 0);
    for (std::int64_t number = 0; number < count; ++number) {
        // Splits the number into an index for each dimension, from the last one to the first.
        std::int64_t rest = number;
        for (std::size_t i = larger.size(); i-- > 0;) {
            offsets[static_cast<std::size_t>(number)] += rest % larger[i] * steps[i];
            rest /= larger[i];
        }
    }
    return offsets;
}

} // namespace platform::network
