#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace platform::network {
namespace {

/// The size that a dimension gets, by its name or by a factor. The program's own word counts before the
/// factor, which is rounded: 2.500004 stands for 65/26.
std::int64_t resized(Call& call, const Shape& shape, std::size_t axis, std::string_view side) {
    if (const std::string target = fmt::format("target_size_{}", side); call.has(target))
        return call.integer(target);
    const std::string factor = fmt::format("scale_factor_{}", side);
    const float size = std::floor(static_cast<float>(shape[axis]) * call.real(factor, 1));
    constexpr float most = 1 << 30;
    if (!(size >= 0 && size < most)) call.refuse("its factor is impossible");
    const auto found = static_cast<std::int64_t>(size);
    const Shape declared = call.declared().shape;
    const bool isRounded = declared.size() == shape.size() && std::abs(declared[axis] - found) == 1;
    return isRounded && declared[axis] != ValueType::unknown ? declared[axis] : found;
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
        newHeight = resized(call, x.type.shape, rank - 2, "height");
        newWidth = resized(call, x.type.shape, rank - 1, "width");
        if (newHeight < 0 || newWidth < 0) call.refuse("its size is negative");
        shape[rank - 2] = newHeight, shape[rank - 1] = newWidth;
        if ((height == 0 || width == 0) && result.count() > 0) call.refuse("there is nothing to stretch");
    }

    /// Calls body(plane, line, where the line begins in the result) for every line that has elements.
    template<typename Body>
    void forEachLine(std::int64_t cost, const Body& body) const {
        if (newWidth == 0) return;
        parallelFor(count * newHeight, newWidth * cost, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t i = first; i < last; ++i) body(i / newHeight, i % newHeight, i * newWidth);
        });
    }
};

/// In single precision, like the libraries that train networks: now and then it rounds to another neighbour.
struct Nearest {
    std::int64_t size;
    float step;

    Nearest(std::int64_t from, std::int64_t to)
        : size(from), step(static_cast<float>(from) / static_cast<float>(to)) {}
    std::int64_t operator()(std::int64_t i) const {
        return std::min(static_cast<std::int64_t>(static_cast<float>(i) * step), size - 1);
    }
};

Kernel upsampleNearest(Call& call) {
    const Planes planes(call);
    const Nearest rows(planes.height, planes.newHeight), columns(planes.width, planes.newWidth);
    Kernel kernel;
    kernel.results = {planes.result};
    kernel.run = [=](const Run& run) {
        planes.forEachLine(2, [&](std::int64_t plane, std::int64_t line, std::int64_t to) {
            // The elements are moved, whatever they are.
            const auto* const from =
                run.in<std::int32_t>(planes.x) + (plane * planes.height + rows(line)) * planes.width;
            for (std::int64_t i = 0; i < planes.newWidth; ++i)
                run.out<std::int32_t>()[to + i] = from[columns(i)];
        });
    };
    return kernel;
}

/// Two neighbours, and how much of the second is taken.
struct Between {
    std::int64_t first, second;
    float share;
};

struct Linear {
    std::int64_t size;
    double step, shift = 0; ///< a place is (i + shift) * step - shift

    Linear(std::int64_t from, std::int64_t to, bool alignsCorners, bool fromCentres)
        : size(from), shift(fromCentres ? 0.5 : 0) {
        const auto sizes = static_cast<double>(from), newSizes = static_cast<double>(to);
        step = !alignsCorners ? sizes / newSizes : to > 1 ? (sizes - 1) / (newSizes - 1) : 0;
    }
    Between operator()(std::int64_t i) const {
        const double place =
            std::clamp((static_cast<double>(i) + shift) * step - shift, 0.0, static_cast<double>(size - 1));
        const auto first = static_cast<std::int64_t>(place);
        return {first, std::min(first + 1, size - 1), static_cast<float>(place - static_cast<double>(first))};
    }
};

Kernel bilinear(Call& call, bool alignsCorners, bool fromCentres) {
    const Planes planes(call);
    if (planes.x.type.kind != Kind::real) call.refuse("\"x\" must hold fractions");
    const Linear rows(planes.height, planes.newHeight, alignsCorners, fromCentres),
        columns(planes.width, planes.newWidth, alignsCorners, fromCentres);
    Kernel kernel;
    kernel.results = {planes.result};
    kernel.run = [=](const Run& run) {
        planes.forEachLine(16, [&](std::int64_t plane, std::int64_t line, std::int64_t to) {
            const Between row = rows(line);
            const float* const from = run.in<float>(planes.x) + plane * planes.height * planes.width;
            const float *const above = from + row.first * planes.width, *const below =
                                                                            from + row.second * planes.width;
            for (std::int64_t i = 0; i < planes.newWidth; ++i) {
                const auto [left, right, share] = columns(i);
                const float top = above[left] + (above[right] - above[left]) * share;
                const float bottom = below[left] + (below[right] - below[left]) * share;
                run.out<float>()[to + i] = top + (bottom - top) * row.share;
            }
        });
    };
    return kernel;
}

Kernel upsampleBilinear(Call& call) {
    const bool alignsCorners = call.boolean("align_corners", true);
    const bool fromCentres = call.boolean("half_pixel_centers", !alignsCorners);
    if (alignsCorners && fromCentres) call.refuse("its corners can't be aligned from centres");
    return bilinear(call, alignsCorners, fromCentres);
}

Kernel resizeBilinear(Call& call) {
    const std::string mode = call.text("sampling_mode", "DEFAULT");
    const bool alignsCorners = mode == "STRICT_ALIGN_CORNERS" || mode == "ALIGN_CORNERS";
    if (!alignsCorners && mode != "DEFAULT" && mode != "UNALIGN_CORNERS")
        call.refuse(fmt::format("its mode \"{}\" is unknown", mode));
    return bilinear(call, alignsCorners, mode == "UNALIGN_CORNERS");
}

} // namespace

void addResizing(KernelTable& table) {
    table["resize_bilinear"] = resizeBilinear;
    table["resize_nearest_neighbor"] = upsampleNearest;
    table["upsample_bilinear"] = upsampleBilinear;
    table["upsample_nearest_neighbor"] = upsampleNearest;
}

} // namespace platform::network
