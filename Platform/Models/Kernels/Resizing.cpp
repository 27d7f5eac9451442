#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace platform::network {
namespace {

/// The size that a dimension gets. The program's own word counts before its factor, which is
/// rounded: 2.500004 stands for 65/26.
std::int64_t resized(Call& call, const Shape& shape, std::size_t axis, std::string_view factor) {
    const Shape declared = call.declared().shape;
    if (declared.size() == shape.size() && declared[axis] != ValueType::unknown) return declared[axis];
    const float size = std::floor(static_cast<float>(shape[axis]) * call.real(factor, 1));
    constexpr float most = 1 << 30;
    if (!(size >= 0 && size < most)) call.refuse("its factor is impossible");
    return static_cast<std::int64_t>(size);
}

/// A tensor whose last two dimensions get other sizes.
struct Planes {
    Operand x;
    std::int64_t count = 0, height = 0, width = 0;
    std::int64_t newHeight = 0, newWidth = 0;
    TensorType result;

    explicit Planes(Call& call) : x(call.input("x")), result(x.type) {
        Shape& shape = result.shape;
        const std::size_t rank = shape.size();
        if (rank < 3) call.refuse("it takes planes with channels");
        count = product(shape, 0, rank - 2), height = shape[rank - 2], width = shape[rank - 1];
        newHeight = resized(call, x.type.shape, rank - 2, "scale_factor_height");
        newWidth = resized(call, x.type.shape, rank - 1, "scale_factor_width");
        shape[rank - 2] = newHeight, shape[rank - 1] = newWidth;
        if ((height == 0 || width == 0) && result.count() > 0) call.refuse("there is nothing to stretch");
    }
};

/// In single precision, like the libraries that train networks: now and then it rounds to another neighbour.
std::vector<std::int64_t> nearest(std::int64_t size, std::int64_t newSize) {
    if (size == 0) return {};
    const float step = static_cast<float>(size) / static_cast<float>(newSize);
    std::vector<std::int64_t> from;
    for (std::int64_t i = 0; i < newSize; ++i)
        from.push_back(std::min(static_cast<std::int64_t>(static_cast<float>(i) * step), size - 1));
    return from;
}

Kernel upsampleNearest(Call& call) {
    const Planes planes(call);
    const auto rows = nearest(planes.height, planes.newHeight),
               columns = nearest(planes.width, planes.newWidth);
    Kernel kernel;
    kernel.results = {planes.result};
    kernel.run = [=](const Run& run) {
        // The elements are moved, whatever they are.
        const auto* const x = run.in<std::int32_t>(planes.x);
        auto* const result = run.out<std::int32_t>();
        parallelFor(planes.count * planes.newHeight, planes.newWidth,
                    [&](std::int64_t first, std::int64_t last) {
                        for (std::int64_t line = first; line < last; ++line) {
                            const std::int64_t row = rows[static_cast<std::size_t>(line % planes.newHeight)];
                            const auto* const from =
                                x + (line / planes.newHeight * planes.height + row) * planes.width;
                            auto* to = result + line * planes.newWidth;
                            for (const std::int64_t column : columns) *to++ = from[column];
                        }
                    });
    };
    return kernel;
}

/// Two neighbours, and how much of the second is taken.
struct Between {
    std::int64_t first, second;
    float share;
};

std::vector<Between> between(std::int64_t size, std::int64_t newSize, bool alignsCorners, bool fromCentres) {
    if (size == 0) return {};
    const auto sizes = static_cast<double>(size), newSizes = static_cast<double>(newSize);
    const double step = !alignsCorners ? sizes / newSizes : newSize > 1 ? (sizes - 1) / (newSizes - 1) : 0;
    std::vector<Between> all;
    for (std::int64_t i = 0; i < newSize; ++i) {
        const double place =
            std::clamp((static_cast<double>(i) + (fromCentres ? 0.5 : 0)) * step - (fromCentres ? 0.5 : 0),
                       0.0, sizes - 1);
        const auto first = static_cast<std::int64_t>(place);
        all.push_back({first, std::min(first + 1, size - 1), static_cast<float>(place - std::floor(place))});
    }
    return all;
}

Kernel upsampleBilinear(Call& call) {
    const Planes planes(call);
    if (planes.x.type.kind != Kind::real) call.refuse("\"x\" must hold fractions");
    const bool alignsCorners = call.boolean("align_corners", true);
    const bool fromCentres = call.boolean("half_pixel_centers", !alignsCorners);
    if (alignsCorners && fromCentres) call.refuse("its corners can't be aligned from centres");
    const auto rows = between(planes.height, planes.newHeight, alignsCorners, fromCentres),
               columns = between(planes.width, planes.newWidth, alignsCorners, fromCentres);
    Kernel kernel;
    kernel.results = {planes.result};
    kernel.run = [=](const Run& run) {
        const float* const x = run.in<float>(planes.x);
        float* const result = run.out<float>();
        parallelFor(
            planes.count * planes.newHeight, planes.newWidth * 4, [&](std::int64_t first, std::int64_t last) {
                for (std::int64_t line = first; line < last; ++line) {
                    const Between& row = rows[static_cast<std::size_t>(line % planes.newHeight)];
                    const float* const plane = x + line / planes.newHeight * planes.height * planes.width;
                    const float *const above = plane + row.first * planes.width, *const below =
                                                                                     plane + row.second *
                                                                                                 planes.width;
                    float* to = result + line * planes.newWidth;
                    for (const auto& [left, right, share] : columns) {
                        const float top = above[left] + (above[right] - above[left]) * share;
                        const float bottom = below[left] + (below[right] - below[left]) * share;
                        *to++ = top + (bottom - top) * row.share;
                    }
                }
            });
    };
    return kernel;
}

} // namespace

void addResizing(KernelTable& table) {
    table["upsample_bilinear"] = upsampleBilinear;
    table["upsample_nearest_neighbor"] = upsampleNearest;
}

} // namespace platform::network
