#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <fmt/format.h>
#include <iterator>

namespace platform::network {
namespace {

/// Returns the shortest decimal number that is the same in single precision, for example 1.7 for 1.70000005.
/// The difference may decide which element is the nearest.
double shortestDecimal(float number) {
    char text[32];
    double value = 0;
    std::from_chars(text, std::to_chars(std::begin(text), std::end(text), number).ptr, value);
    return value;
}

/// How a dimension is resized.
struct ResizedAxis {
    std::int64_t from = 0, to = 0;
    double step = 1; ///< in the source, for each element of the result
};

/// Reads the new size of a dimension, or the factor by which it grows.
///
/// A factor that leads to a whole number of elements stands for the exact ratio of both sizes, because it was
/// usually computed from them. For example, 2.500004 stands for 65/26. Any other factor is used as it is.
/// With a factor of 1.5, 11 elements become 16, and the remaining half element is never reached.
ResizedAxis resizedAxis(Call& call, const Shape& shape, std::size_t axis, std::string_view side) {
    const std::int64_t from = shape[axis];
    const auto bySizes = [&](std::int64_t to) {
        return ResizedAxis{from, to, static_cast<double>(from) / static_cast<double>(to)};
    };
    if (const std::string target = fmt::format("target_size_{}", side); call.has(target))
        return bySizes(call.integer(target));
    const double factor = shortestDecimal(call.real(fmt::format("scale_factor_{}", side), 1));
    const double size = static_cast<double>(from) * factor;
    constexpr double maxSize = 1 << 30;
    if (!(size >= 0 && size < maxSize)) call.refuse("its factor is impossible");
    auto to = static_cast<std::int64_t>(size);
    // The size that the program declares takes precedence over a rounded factor.
    const Shape declared = call.declared().shape;
    if (declared.size() == shape.size() && declared[axis] >= 0 && std::abs(declared[axis] - to) == 1)
        to = declared[axis];
    // How far the size may be from a whole number because the factor is rounded.
    const double rounding = 1e-3 + 1e-6 * size;
    return std::fabs(size - static_cast<double>(to)) <= rounding ? bySizes(to)
                                                                 : ResizedAxis{from, to, 1 / factor};
}

/// A tensor whose last two dimensions are resized.
struct Planes {
    Operand x;
    std::int64_t count = 0;
    ResizedAxis height, width;
    TensorType result;

    explicit Planes(Call& call) : x(call.input("x")), result(x.type) {
        Shape& shape = result.shape;
        const std::size_t rank = shape.size();
        if (rank < 3) call.refuse("it takes planes with channels");
        count = product(shape, 0, rank - 2);
        height = resizedAxis(call, x.type.shape, rank - 2, "height");
        width = resizedAxis(call, x.type.shape, rank - 1, "width");
        if (height.to < 0 || width.to < 0) call.refuse("its size is negative");
        shape[rank - 2] = height.to, shape[rank - 1] = width.to;
        if (height.from * width.from == 0 && result.count() > 0) call.refuse("there is nothing to stretch");
    }

    /// Calls body(plane, line, offset of the line in the result) for every line that has elements.
    template<typename Body>
    void forEachLine(std::int64_t cost, const Body& body) const {
        if (width.to == 0) return;
        parallelFor(count * height.to, width.to * cost, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t i = first; i < last; ++i) body(i / height.to, i % height.to, i * width.to);
        });
    }
};

/// Returns the index of the nearest element in the source. It is computed in single precision, like in the
/// libraries that train networks. Double precision would sometimes give another neighbour.
struct Nearest {
    std::int64_t size;
    float step;

    explicit Nearest(const ResizedAxis& axis) : size(axis.from), step(static_cast<float>(axis.step)) {}
    std::int64_t operator()(std::int64_t i) const {
        return std::min(static_cast<std::int64_t>(static_cast<float>(i) * step), size - 1);
    }
};

Kernel upsampleNearest(Call& call) {
    const Planes planes(call);
    const Nearest rows(planes.height), columns(planes.width);
    Kernel kernel;
    kernel.results = {planes.result};
    kernel.run = [=](const Run& run) {
        planes.forEachLine(2, [&](std::int64_t plane, std::int64_t line, std::int64_t to) {
            // Elements are only moved, whatever their type.
            const auto* const from = run.in<std::int32_t>(planes.x) +
                                     (plane * planes.height.from + rows(line)) * planes.width.from;
            for (std::int64_t i = 0; i < planes.width.to; ++i)
                run.out<std::int32_t>()[to + i] = from[columns(i)];
        });
    };
    return kernel;
}

/// The indices of two neighbours, and the weight of the second one. The first has the weight 1 - share.
struct Interpolation {
    std::int64_t first, second;
    float share;
};

/// Returns the neighbours between which an element of the result lies.
struct Linear {
    std::int64_t size;
    double step, shift = 0; ///< the position in the source is (i + shift) * step - shift

    Linear(const ResizedAxis& axis, bool alignsCorners, bool fromCentres)
        : size(axis.from), step(axis.step), shift(fromCentres ? 0.5 : 0) {
        if (alignsCorners)
            step = axis.to > 1 ? static_cast<double>(size - 1) / static_cast<double>(axis.to - 1) : 0;
    }
    Interpolation operator()(std::int64_t i) const {
        const double place =
            std::clamp((static_cast<double>(i) + shift) * step - shift, 0.0, static_cast<double>(size - 1));
        const auto first = static_cast<std::int64_t>(place);
        return {first, std::min(first + 1, size - 1), static_cast<float>(place - static_cast<double>(first))};
    }
};

Kernel bilinear(Call& call, bool alignsCorners, bool fromCentres) {
    const Planes planes(call);
    if (planes.x.type.kind != Kind::real) call.refuse("\"x\" must hold fractions");
    const Linear rows(planes.height, alignsCorners, fromCentres),
        columns(planes.width, alignsCorners, fromCentres);
    Kernel kernel;
    kernel.results = {planes.result};
    kernel.run = [=](const Run& run) {
        planes.forEachLine(16, [&](std::int64_t plane, std::int64_t line, std::int64_t to) {
            const Interpolation row = rows(line);
            const auto lineAt = [&](std::int64_t number) {
                return run.in<float>(planes.x) + (plane * planes.height.from + number) * planes.width.from;
            };
            const float *const above = lineAt(row.first), *const below = lineAt(row.second);
            for (std::int64_t i = 0; i < planes.width.to; ++i) {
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
