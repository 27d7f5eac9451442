#include "Platform/Models/Kernels/Broadcasting.h"

#include <algorithm>

namespace platform::network {

Shape broadcastShape(const Call& call, const Shape& a, const Shape& b) {
    const Shape &longer = a.size() < b.size() ? b : a, &shorter = a.size() < b.size() ? a : b;
    Shape result = longer;
    for (std::size_t i = 0; i < shorter.size(); ++i) {
        std::int64_t& size = result[longer.size() - shorter.size() + i];
        if (size == 1)
            size = shorter[i];
        else if (shorter[i] != 1 && shorter[i] != size)
            call.refuse("its operands' shapes don't fit");
    }
    return result;
}

std::vector<std::int64_t> blockOffsets(const Shape& whole, const Shape& original, std::int64_t size) {
    // The distance between neighbouring blocks in each dimension; 0 if a single block is repeated.
    Shape steps(whole.size(), 0);
    std::int64_t step = size;
    for (std::size_t i = original.size(); i-- > 0;) {
        if (original[i] != 1) steps[whole.size() - original.size() + i] = step;
        step *= original[i];
    }
    const std::int64_t count = TensorType{Kind::real, whole}.count();
    std::vector<std::int64_t> offsets(static_cast<std::size_t>(count), 0);
    for (std::int64_t number = 0; number < count; ++number) {
        std::int64_t rest = number;
        for (std::size_t i = whole.size(); i-- > 0;) {
            offsets[static_cast<std::size_t>(number)] += rest % whole[i] * steps[i];
            rest /= whole[i];
        }
    }
    return offsets;
}

} // namespace platform::network
