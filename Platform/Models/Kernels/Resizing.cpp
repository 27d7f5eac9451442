#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <fmt/format.h>
#include <iterator>

namespace platform::network {
namespace {

/// Returns the factor that the author of a model probably meant: the shortest decimal number that becomes
/// `factor` in single precision, for example 1.7 for 1.70000005. Even such a small difference may decide
/// which element of "x" is copied to an element of the result.
double shortestDecimal(float factor) {
    char text[32];
    double decimal = 0;
    std::from_chars(text, std::to_chars(std::begin(text), std::end(text), factor).ptr, decimal);
    return decimal;
}

/// How a dimension is resized.
struct ResizedAxis {
    std::int64_t oldSize = 0, newSize = 0;
    double step = 1; ///< in the source, for each element of the result
};

/// Reads the new size of a dimension, or the factor by which it grows. `side` is "height" or "width".
///
/// Most factors were computed as the ratio of two sizes, and then rounded. So if a factor leads almost
/// exactly to a whole number of elements, the ratio is used instead: for 26 elements, 2.500004 stands for
/// 65/26. Any other factor is used as it is.
ResizedAxis resizedAxis(Call& call, const Shape& shape, std::size_t axis, std::string_view side) {
    const std::int64_t oldSize = shape[axis];
    const auto bySizes = [&](std::int64_t newSize) {
        return ResizedAxis{oldSize, newSize, static_cast<double>(oldSize) / static_cast<double>(newSize)};
    };
    if (const std::string target = fmt::format("target_size_{}", side); call.has(target))
        return bySizes(call.integer(target));
    const double factor = shortestDecimal(call.real(fmt::format("scale_factor_{}", side), 1));
    const double exactSize = static_cast<double>(oldSize) * factor;
    constexpr double maxSize = 1 << 30;
    if (!(exactSize >= 0 && exactSize < maxSize)) call.refuse("its scale factor is out of range");
    auto newSize = static_cast<std::int64_t>(exactSize);
    // A rounded factor may miss the size by one element, so the size that the model declares takes
    // precedence.
    const Shape declared = call.declared().shape;
    if (declared.size() == shape.size() && declared[axis] >= 0 && std::abs(declared[axis] - newSize) == 1)
        newSize = declared[axis];
    // Allows for ratios that were rounded to seven digits or, if the size is small, to fewer.
    const double tolerance = 1e-3 + 1e-6 * exactSize;
    const bool isRatioOfSizes = std::fabs(exactSize - static_cast<double>(newSize)) <= tolerance;
    return isRatioOfSizes ? bySizes(newSize) : ResizedAxis{oldSize, newSize, 1 / factor};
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
        if (rank < 3) call.refuse("its input must have at least three dimensions");
        count = product(shape, 0, rank - 2);
        height = resizedAxis(call, x.type.shape, rank - 2, "height");
        width = resizedAxis(call, x.type.shape, rank - 1, "width");
        if (height.newSize < 0 || width.newSize < 0) call.refuse("its output size is negative");
        shape[rank - 2] = height.newSize;
        shape[rank - 1] = width.newSize;
        if (height.oldSize * width.oldSize == 0 && result.count() > 0) call.refuse("its input is empty");
    }

    /// Calls body(plane, line, offset of the line in the result) for every line of the result. `cost` is that
    /// of a single element.
    template<typename Body>
    void forEachLine(Cost cost, const Body& body) const {
        if (width.newSize == 0) return;
        const std::int64_t lines = count * height.newSize;
        parallelFor(lines, width.newSize * cost, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t i = first; i < last; ++i)
                body(i / height.newSize, i % height.newSize, i * width.newSize);
        });
    }
};

/// Finds the element of the source that is copied to element i of the result. The index in the source is
/// i · step, rounded down. It is computed in single precision, like in the libraries that train networks.
/// Double precision would sometimes give a neighbour.
struct Nearest {
    std::int64_t size;
    float step;

    explicit Nearest(const ResizedAxis& axis) : size(axis.oldSize), step(static_cast<float>(axis.step)) {}
    std::int64_t sourceOf(std::int64_t i) const {
        return std::min(static_cast<std::int64_t>(static_cast<float>(i) * step), size - 1);
    }
};

Kernel resizeNearest(Call& call) {
    const Planes planes(call);
    const Nearest rows(planes.height), columns(planes.width);
    Kernel kernel;
    kernel.results = {planes.result};
    kernel.run = [=](const Run& run) {
        planes.forEachLine(Cost{2}, [&](std::int64_t plane, std::int64_t line, std::int64_t offset) {
            const std::int64_t sourceLine = plane * planes.height.oldSize + rows.sourceOf(line);
            const AnyElement* const from = run.in<AnyElement>(planes.x) + sourceLine * planes.width.oldSize;
            AnyElement* const to = run.out<AnyElement>() + offset;
            for (std::int64_t i = 0; i < planes.width.newSize; ++i) to[i] = from[columns.sourceOf(i)];
        });
    };
    return kernel;
}

/// The indices of two neighbours, and the weight of the second one. The first has the weight 1 - share.
struct Interpolation {
    std::int64_t first, second;
    float share;
};

/// Which points of the old plane lie exactly on the corresponding points of the new one.
enum class AlignedPoints {
    firstElement,   ///< only the first element in each direction
    cornerElements, ///< the first and the last element in each direction
    outerEdges      ///< the edges of the planes, if elements are squares
};

/// Finds the neighbours in the source between which an element of the result lies.
struct InterpolatedAxis {
    std::int64_t size;
    double step, shift; ///< the position in the source is (i + shift) * step - shift

    InterpolatedAxis(const ResizedAxis& axis, AlignedPoints aligned)
        : size(axis.oldSize), step(axis.step), shift(aligned == AlignedPoints::outerEdges ? 0.5 : 0) {
        if (aligned != AlignedPoints::cornerElements) return;
        const std::int64_t newSteps = axis.newSize - 1; // between the corners
        step = newSteps > 0 ? static_cast<double>(size - 1) / static_cast<double>(newSteps) : 0;
    }
    Interpolation neighboursOf(std::int64_t i) const {
        const double place =
            std::clamp((static_cast<double>(i) + shift) * step - shift, 0.0, static_cast<double>(size - 1));
        const auto first = static_cast<std::int64_t>(place);
        return {first, std::min(first + 1, size - 1), static_cast<float>(place - static_cast<double>(first))};
    }
};

Kernel bilinear(Call& call, AlignedPoints aligned) {
    const Planes planes(call);
    requireReals(call, "x");
    constexpr Cost elementCost = 16; // additions, multiplications and the like
    const InterpolatedAxis rows(planes.height, aligned), columns(planes.width, aligned);
    Kernel kernel;
    kernel.results = {planes.result};
    kernel.run = [=](const Run& run) {
        planes.forEachLine(elementCost, [&](std::int64_t plane, std::int64_t line, std::int64_t offset) {
            const Interpolation row = rows.neighboursOf(line);
            const float* const source =
                run.in<float>(planes.x) + plane * planes.height.oldSize * planes.width.oldSize;
            const float *const above = source + row.first * planes.width.oldSize,
                               *const below = source + row.second * planes.width.oldSize;
            for (std::int64_t i = 0; i < planes.width.newSize; ++i) {
                const auto [left, right, share] = columns.neighboursOf(i);
                const float top = above[left] + (above[right] - above[left]) * share;
                const float bottom = below[left] + (below[right] - below[left]) * share;
                run.out<float>()[offset + i] = top + (bottom - top) * row.share;
            }
        });
    };
    return kernel;
}

Kernel upsampleBilinear(Call& call) {
    const bool alignsCorners = call.boolean("align_corners", true);
    const bool hasHalfPixelCenters = call.boolean("half_pixel_centers", !alignsCorners);
    if (alignsCorners && hasHalfPixelCenters)
        call.refuse("\"align_corners\" and \"half_pixel_centers\" can't be combined");
    return bilinear(call, alignsCorners         ? AlignedPoints::cornerElements
                          : hasHalfPixelCenters ? AlignedPoints::outerEdges
                                                : AlignedPoints::firstElement);
}

Kernel resizeBilinear(Call& call) {
    const std::string mode = call.text("sampling_mode", "DEFAULT");
    if (mode == "DEFAULT") return bilinear(call, AlignedPoints::firstElement);
    if (mode == "ALIGN_CORNERS" || mode == "STRICT_ALIGN_CORNERS")
        return bilinear(call, AlignedPoints::cornerElements);
    if (mode == "UNALIGN_CORNERS") return bilinear(call, AlignedPoints::outerEdges);
    call.refuse(fmt::format("its mode \"{}\" is unknown", mode));
}

} // namespace

void addResizing(KernelTable& table) {
    // The operations for the nearest neighbour differ only in how they give the size, see `resizedAxis`.
    table["resize_bilinear"] = resizeBilinear;
    table["resize_nearest_neighbor"] = resizeNearest;
    table["upsample_bilinear"] = upsampleBilinear;
    table["upsample_nearest_neighbor"] = resizeNearest;
}

} // namespace platform::network
