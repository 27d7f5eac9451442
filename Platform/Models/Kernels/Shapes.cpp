#include "Platform/Models/Kernels/Shapes.h"

#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <string>

namespace platform::network {

std::int64_t product(const Shape& shape, std::size_t first, std::size_t last) {
    std::int64_t result = 1;
    for (std::size_t i = first; i < last; ++i) result *= shape[i];
    return result;
}

std::int64_t checkedProduct(const Shape& shape) {
    std::int64_t result = 1;
    for (const std::int64_t size : shape) {
        constexpr std::int64_t maxCount = std::int64_t{1} << 31;
        if (size < 0 || __builtin_mul_overflow(result, size, &result) || result > maxCount)
            throw MLModelError(MLModelError::Reason::damaged, "The model uses a tensor of an invalid size.");
    }
    return result;
}

Shape rowMajorSteps(const Shape& shape) {
    Shape steps(shape.size());
    std::int64_t step = 1;
    for (std::size_t i = shape.size(); i-- > 0; step *= shape[i]) steps[i] = step;
    return steps;
}

bool hasKnownSizes(const Shape& shape) { return std::ranges::count(shape, ValueType::unknown) == 0; }

std::set<std::size_t> axes(Call& call, std::size_t rank, std::string_view argument) {
    std::set<std::size_t> result;
    const auto dimensions = static_cast<std::int64_t>(rank);
    for (const std::int64_t axis : call.integers(argument))
        if (axis < -dimensions || axis >= dimensions ||
            !result.insert(static_cast<std::size_t>(axis < 0 ? axis + dimensions : axis)).second)
            call.refuse(std::string(argument) + " is out of range or repeats an axis");
    return result;
}

std::set<std::size_t> axesOrAll(Call& call, std::size_t rank) {
    if (call.has("axes")) return axes(call, rank);
    std::set<std::size_t> all;
    for (std::size_t i = 0; i < rank; ++i) all.insert(i);
    return all;
}

} // namespace platform::network
