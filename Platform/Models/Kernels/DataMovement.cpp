#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/StridedCopy.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace platform::network {
namespace {

/// Returns an operand in another shape, without copying its elements.
Kernel view(const Call& call, const Operand& x, Shape shape) {
    Kernel kernel;
    kernel.results = {{x.type.kind, std::move(shape)}};
    if (kernel.results[0].count() != x.type.count())
        call.refuse("the new shape has a different number of elements");
    kernel.views = {{.input = x}};
    return kernel;
}

/// Copies elements of an operand to a result with the shape `sizes`. `offset` is the index of the first one,
/// and `steps` are the distances between neighbours in the operand, for each dimension.
Kernel copy(const Operand& x, const Shape& sizes, const Shape& steps, std::int64_t offset = 0) {
    Kernel kernel;
    kernel.results = {{x.type.kind, sizes}};
    const StridedCopy copy(sizes, steps, rowMajorSteps(sizes));
    kernel.run = [=](const Run& run) { copy.run(run.in<AnyElement>(x) + offset, run.out<AnyElement>()); };
    return kernel;
}

/// Returns a copy of an operand that is first reshaped to `shape` and then transposed: `order` lists the
/// dimensions of `shape` in the order of the result.
Kernel permuted(const Operand& x, const Shape& shape, const std::vector<std::size_t>& order) {
    const Shape steps = rowMajorSteps(shape);
    Shape newSizes, newSteps;
    for (const std::size_t axis : order) {
        newSizes.push_back(shape[axis]);
        newSteps.push_back(steps[axis]);
    }
    return copy(x, newSizes, newSteps);
}

/// Gives the result of a kernel another shape with as many elements.
Kernel reshaped(Kernel kernel, Shape shape) {
    kernel.results[0].shape = std::move(shape);
    return kernel;
}

/// Returns an argument that is a single number, as an element of the given kind.
AnyElement elementFrom(Call& call, std::string_view argument, Kind kind) {
    const Tensor given = call.value(argument);
    if (given.type.count() != 1 || (given.type.kind == Kind::real && kind == Kind::integer))
        call.refuse(std::string(argument) + " must be a single number of the tensor's type");
    if (given.type.kind == kind) return given.elements()[0];
    return std::bit_cast<AnyElement>(static_cast<float>(given.integers()[0]));
}

// Shapes.

Kernel reshape(Call& call) {
    const Operand x = call.input("x");
    // If the new shape isn't known yet, the declared one is used.
    const Shape declared = call.declared().shape;
    if (!call.isKnown("shape") && hasKnownSizes(declared)) return view(call, x, declared);

    Shape shape = call.integers("shape");
    // A size of 0 is taken from the dimension of the input at the same distance from the end. Before opset 17
    // (a version of the operation set), the distance from the start counts. A size of -1 is what remains for
    // this dimension.
    const Shape& inputShape = x.type.shape;
    const std::int64_t shift =
        call.operation().opsetVersion >= 17 ? std::ssize(inputShape) - std::ssize(shape) : 0;
    std::int64_t others = 1;          // the product of all sizes except the -1
    std::int64_t* inferred = nullptr; // points to the -1, which will be replaced
    for (std::size_t i = 0; i < shape.size(); ++i) {
        const std::int64_t inputAxis = static_cast<std::int64_t>(i) + shift;
        if (shape[i] == 0 && inputAxis >= 0 && inputAxis < std::ssize(inputShape))
            shape[i] = inputShape[static_cast<std::size_t>(inputAxis)];
        if (shape[i] == -1 && !inferred)
            inferred = &shape[i];
        else if (shape[i] < 0 || __builtin_mul_overflow(others, shape[i], &others))
            call.refuse("the shape is invalid");
    }
    if (inferred) *inferred = others == 0 ? 0 : x.type.count() / others;
    return view(call, x, std::move(shape));
}

Kernel expandDims(Call& call) {
    const Operand x = call.input("x");
    const std::size_t rank = x.type.shape.size() + call.integers("axes").size();
    const auto added = axes(call, rank);
    Shape shape;
    auto next = x.type.shape.begin();
    for (std::size_t i = 0; i < rank; ++i) shape.push_back(added.contains(i) ? 1 : *next++);
    return view(call, x, std::move(shape));
}

/// Removes the dimensions that "axes" lists or, if the argument is missing, all dimensions of size 1.
Kernel squeeze(Call& call) {
    const Operand x = call.input("x");
    const bool hasAxes = call.has("axes");
    const auto listed = axesOrAll(call, x.type.shape.size());
    Shape shape;
    for (std::size_t i = 0; i < x.type.shape.size(); ++i) {
        const std::int64_t size = x.type.shape[i];
        if (hasAxes && listed.contains(i) && size != 1)
            call.refuse("only dimensions of size 1 can be removed");
        if (size != 1 || !listed.contains(i)) shape.push_back(size);
    }
    return view(call, x, std::move(shape));
}

/// Turns a tensor into a matrix. The dimensions before an axis become its rows, the others its columns.
Kernel flatten2d(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const std::int64_t axis = call.integer("axis", 1), rank = static_cast<std::int64_t>(shape.size());
    if (axis < -rank || axis > rank) call.refuse("\"axis\" is out of range");
    const auto firstColumnAxis = static_cast<std::size_t>(axis < 0 ? axis + rank : axis);
    return view(call, x, {product(shape, 0, firstColumnAxis), product(shape, firstColumnAxis)});
}

Kernel shapeOf(Call& call) {
    const Shape shape = call.typeOf("x").shape;
    Tensor result({Kind::integer, {static_cast<std::int64_t>(shape.size())}});
    std::ranges::transform(shape, result.integers(),
                           [](std::int64_t size) { return static_cast<std::int32_t>(size); });
    return Kernel{.computedResults = {std::move(result)}};
}

// Rearranging.

Kernel transpose(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const auto rank = static_cast<std::int64_t>(shape.size());
    const auto given = call.integers("perm");
    if (given.size() != shape.size()) call.refuse("\"perm\" must name every dimension once");
    (void)axes(call, shape.size(), "perm"); // refuses dimensions that are listed twice or don't exist
    Shape newShape;
    std::vector<std::size_t> order;    // the old dimension at each new place
    std::vector<std::size_t> longAxes; // the same, without dimensions of size 1
    for (const std::int64_t each : given) {
        const auto axis = static_cast<std::size_t>(each < 0 ? each + rank : each);
        newShape.push_back(shape[axis]);
        order.push_back(axis);
        if (shape[axis] != 1) longAxes.push_back(axis);
    }
    // Nothing has to be copied if only dimensions of size 1 change places.
    if (std::ranges::is_sorted(longAxes)) return view(call, x, std::move(newShape));
    return permuted(x, shape, order);
}

Kernel reverse(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    Shape steps = rowMajorSteps(shape);
    std::int64_t offset = 0;
    for (const std::size_t axis : axesOrAll(call, shape.size())) {
        offset += std::max<std::int64_t>(shape[axis] - 1, 0) * steps[axis];
        steps[axis] = -steps[axis];
    }
    return copy(x, shape, steps, offset);
}

Kernel tile(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const Shape xSteps = rowMajorSteps(shape);
    const auto times = call.integers("reps");
    if (times.size() != shape.size()) call.refuse("\"reps\" needs one number per dimension");
    // Every dimension becomes two: one for the repetitions, which read the same elements again (step 0), and
    // one for the elements.
    Shape sizes, steps, result;
    for (std::size_t i = 0; i < shape.size(); ++i) {
        if (times[i] < 0) call.refuse("\"reps\" is negative");
        sizes.insert(sizes.end(), {times[i], shape[i]});
        steps.insert(steps.end(), {0, xSteps[i]});
        result.push_back(checkedProduct({times[i], shape[i]}));
    }
    return reshaped(copy(x, sizes, steps), std::move(result));
}

/// Returns overlapping windows. With size 3, the elements 1 2 3 4 give the windows 1 2 3 and 2 3 4.
Kernel slidingWindows(Call& call) {
    const Operand x = call.input("x");
    Shape sizes = x.type.shape, steps = rowMajorSteps(sizes);
    const std::size_t axis = call.axis(sizes.size());
    const std::int64_t size = call.integer("size"), stride = call.integer("stride", 1);
    if (size < 1 || stride < 1 || size > sizes[axis])
        call.refuse("the size or stride of the windows is out of range");
    // The dimension is replaced by two: the number of windows, and the elements in each.
    const auto elementAxis = static_cast<std::ptrdiff_t>(axis) + 1;
    sizes[axis] = (sizes[axis] - size) / stride + 1;
    sizes.insert(sizes.begin() + elementAxis, size);
    steps.insert(steps.begin() + elementAxis, steps[axis]);
    steps[axis] *= stride;
    return copy(x, sizes, steps);
}

/// Removes rows and columns at the edges of the last two dimensions.
Kernel crop(Call& call) {
    const Operand x = call.input("x");
    Shape sizes = x.type.shape;
    const Shape steps = rowMajorSteps(sizes);
    if (sizes.size() < 2) call.refuse("its input must have at least two dimensions");
    std::int64_t offset = 0;
    std::size_t axis = sizes.size() - 2;
    for (const char* const argument : {"crop_height", "crop_width"}) {
        const auto edges = call.integers(argument);
        if (edges.size() != 2 || edges[0] < 0 || edges[1] < 0 || edges[0] + edges[1] > sizes[axis])
            call.refuse("it crops more than there is");
        sizes[axis] -= edges[0] + edges[1];
        offset += edges[0] * steps[axis];
        ++axis;
    }
    return copy(x, sizes, steps, offset);
}

/// Interleaves groups of channels into larger planes. With a factor of 2, four channels of 3 × 3 elements
/// become one of 6 × 6. `isInverse` does the reverse.
Kernel pixelShuffle(Call& call, const char* argument, bool isInverse) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const std::int64_t factor = call.integer(argument);
    constexpr std::int64_t limit = 1 << 15; // far more than any model needs
    if (shape.size() != 4 || factor < 1 || factor > limit ||
        (isInverse ? shape[2] % factor != 0 || shape[3] % factor != 0 : shape[1] % (factor * factor) != 0))
        call.refuse("its factor is invalid for the tensor's shape");
    const std::int64_t batch = shape[0], channels = shape[1], height = shape[2], width = shape[3];
    if (isInverse) {
        const std::int64_t newHeight = height / factor, newWidth = width / factor;
        return reshaped(
            permuted(x, {batch, channels, newHeight, factor, newWidth, factor}, {0, 1, 3, 5, 2, 4}),
            {batch, channels * factor * factor, newHeight, newWidth});
    }
    const std::int64_t newChannels = channels / (factor * factor);
    return reshaped(permuted(x, {batch, newChannels, factor, factor, height, width}, {0, 1, 4, 2, 5, 3}),
                    {batch, newChannels, height * factor, width * factor});
}

// Joining and splitting.

/// Copies operands into a common result. Operand i starts at offsets[i] of the result. Within the result, the
/// elements of an operand are `steps` apart in each dimension.
Kernel concatenate(const std::vector<Operand>& operands, const std::vector<std::int64_t>& offsets,
                   const Shape& steps, Shape result) {
    struct Part {
        Operand from;
        std::int64_t offset;
        StridedCopy copy;
    };
    std::vector<Part> parts;
    for (std::size_t i = 0; i < operands.size(); ++i) {
        const Shape& sizes = operands[i].type.shape;
        parts.push_back({operands[i], offsets[i], StridedCopy(sizes, rowMajorSteps(sizes), steps)});
    }
    Kernel kernel;
    kernel.results = {{operands[0].type.kind, std::move(result)}};
    kernel.run = [parts = std::move(parts)](const Run& run) {
        for (const Part& part : parts)
            part.copy.run(run.in<AnyElement>(part.from), run.out<AnyElement>() + part.offset);
    };
    return kernel;
}

Kernel concat(Call& call) {
    std::vector<Operand> parts = call.inputs("values");
    if (parts.empty()) call.refuse("\"values\" is empty");
    // Scalars are joined to a list. Models use this to put a computed shape together.
    for (Operand& part : parts)
        if (part.type.shape.empty()) part.type.shape = {1};
    Shape result = parts[0].type.shape;
    const std::size_t axis = call.axis(result.size());
    if (parts.size() == 1) return view(call, parts[0], result);
    const bool interleaves = call.boolean("interleave", false);
    // The sizes along the axis are added up. All other sizes must be equal.
    result[axis] = 0;
    for (const Operand& part : parts) {
        Shape sizes = part.type.shape;
        if (sizes.size() != result.size() || part.type.kind != parts[0].type.kind ||
            (interleaves && part.type != parts[0].type))
            call.refuse("the values have incompatible shapes or types");
        result[axis] += sizes[axis];
        sizes[axis] = result[axis]; // so that only the other sizes are compared
        if (sizes != result) call.refuse("the values have incompatible shapes or types");
    }
    Shape steps = rowMajorSteps(result);
    std::vector<std::int64_t> offsets;
    std::int64_t offset = 0;
    for (const Operand& part : parts) {
        offsets.push_back(offset);
        // Interleaved parts start at neighbouring elements along the axis. Without interleaving, each part
        // starts where the previous one ends.
        offset += steps[axis] * (interleaves ? 1 : part.type.shape[axis]);
    }
    if (interleaves) steps[axis] *= static_cast<std::int64_t>(parts.size());
    return concatenate(parts, offsets, steps, std::move(result));
}

/// Joins tensors of the same shape along a new dimension.
Kernel stack(Call& call) {
    const std::vector<Operand> parts = call.inputs("values");
    if (parts.empty()) call.refuse("\"values\" is empty");
    Shape result = parts[0].type.shape;
    const std::size_t axis = call.axis(result.size() + 1);
    result.insert(result.begin() + static_cast<std::ptrdiff_t>(axis),
                  static_cast<std::int64_t>(parts.size()));
    Shape steps = rowMajorSteps(result);
    const std::int64_t step = steps[axis];
    // The parts lack the new dimension, so they need no step for it.
    steps.erase(steps.begin() + static_cast<std::ptrdiff_t>(axis));
    std::vector<std::int64_t> offsets;
    for (const Operand& part : parts) {
        if (part.type != parts[0].type) call.refuse("the values have incompatible shapes or types");
        offsets.push_back(static_cast<std::int64_t>(offsets.size()) * step);
    }
    return concatenate(parts, offsets, steps, std::move(result));
}

Kernel split(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const std::size_t axis = call.axis(shape.size());
    const std::int64_t resultCount = std::ssize(call.operation().results);
    std::vector<std::int64_t> sizes;
    if (call.has("split_sizes")) {
        sizes = call.integers("split_sizes");
    } else {
        const std::int64_t count = call.integer("num_splits");
        if (count < 1 || shape[axis] % count != 0) call.refuse("the tensor can't be split into equal parts");
        if (count != resultCount) call.refuse("it has the wrong number of results");
        sizes.assign(static_cast<std::size_t>(count), shape[axis] / count);
    }
    std::int64_t covered = 0;
    for (const std::int64_t size : sizes) {
        if (size < 0 || size > shape[axis] - covered)
            call.refuse("the sizes of the parts don't match the tensor");
        covered += size;
    }
    if (covered != shape[axis] || std::ssize(sizes) != resultCount)
        call.refuse("the sizes of the parts don't match the tensor");

    Kernel kernel;
    // Contiguous parts become views, others are copied. Elements in half precision can't be copied, so they
    // are only used if the model declares a shape with contiguous parts. Any other shape is wrong.
    const bool isContiguous = product(shape, 0, axis) == 1;
    if (!isContiguous && x.type.kind == Kind::half) call.refuse("its results have the wrong shapes");
    const Shape steps = rowMajorSteps(shape);
    struct Part {
        std::int64_t offset;
        StridedCopy copy;
    };
    std::vector<Part> parts;
    std::int64_t offset = 0;
    for (const std::int64_t size : sizes) {
        Shape partShape = shape;
        partShape[axis] = size;
        if (isContiguous)
            kernel.views.push_back({.input = x, .offset = offset});
        else
            parts.push_back({offset, StridedCopy(partShape, steps, rowMajorSteps(partShape))});
        kernel.results.push_back({x.type.kind, std::move(partShape)});
        offset += size * steps[axis];
    }
    if (!isContiguous)
        kernel.run = [=](const Run& run) {
            for (std::size_t i = 0; i < parts.size(); ++i)
                parts[i].copy.run(run.in<AnyElement>(x) + parts[i].offset, run.out<AnyElement>(i));
        };
    return kernel;
}

// Making elements.

Kernel filled(TensorType type, AnyElement element) {
    const std::int64_t count = type.count();
    Kernel kernel;
    kernel.results = {std::move(type)};
    kernel.run = [=](const Run& run) { std::fill_n(run.out<AnyElement>(), count, element); };
    return kernel;
}

/// Fills a tensor with the argument "value", or with 0 if it is missing.
Kernel filledWithValue(Call& call, Shape shape) {
    if (!call.has("value")) return filled({Kind::real, std::move(shape)}, 0);
    const Kind kind = call.typeOf("value").kind;
    return filled({kind, std::move(shape)}, elementFrom(call, "value", kind));
}

Kernel range(Call& call) {
    constexpr double limit = 1 << 26; // a longer range is taken for an endless one
    const bool isReal = call.typeOf("end").kind == Kind::real;
    const double start = call.has("start") ? static_cast<double>(call.real("start")) : 0;
    const double end = static_cast<double>(call.real("end"));
    const double step = call.has("step") ? static_cast<double>(call.real("step")) : 1;
    const double count = std::ceil((end - start) / step);
    if (step == 0 || !(count < limit)) call.refuse("the range is too long");
    Tensor result({isReal ? Kind::real : Kind::integer, {count > 0 ? static_cast<std::int64_t>(count) : 0}});
    for (std::int64_t i = 0; i < result.type.shape[0]; ++i) {
        const double value = start + static_cast<double>(i) * step;
        if (isReal)
            result.reals()[i] = static_cast<float>(value);
        else
            result.integers()[i] = static_cast<std::int32_t>(value);
    }
    return Kernel{.computedResults = {std::move(result)}};
}

/// Replaces each index by a vector that is `on_value` at this index and `off_value` everywhere else.
Kernel oneHot(Call& call) {
    const Operand indices = call.input("indices");
    const std::int64_t size = call.integer("one_hot_vector_size");
    Shape shape = indices.type.shape;
    if (indices.type.kind != Kind::integer || size < 0)
        call.refuse("\"indices\" or \"one_hot_vector_size\" is invalid");
    const std::size_t axis = call.has("axis") ? call.axis(shape.size() + 1) : shape.size();
    const std::int64_t outer = product(shape, 0, axis), inner = product(shape, axis);
    shape.insert(shape.begin() + static_cast<std::ptrdiff_t>(axis), size);
    const Kind kind = call.has("on_value") ? call.typeOf("on_value").kind : Kind::integer;
    const AnyElement off = call.has("off_value") ? elementFrom(call, "off_value", kind) : 0;
    const AnyElement on = call.has("on_value") ? elementFrom(call, "on_value", kind) : 1;
    Kernel kernel = filled({kind, std::move(shape)}, off);
    kernel.run = [=, background = kernel.run](const Run& run) {
        background(run);
        const std::int32_t* const index = run.in<std::int32_t>(indices);
        for (std::int64_t i = 0; i < outer; ++i)
            for (std::int64_t j = 0; j < inner; ++j) {
                const std::int64_t place = index[i * inner + j];
                if (place >= 0 && place < size) run.out<AnyElement>()[(i * size + place) * inner + j] = on;
            }
    };
    return kernel;
}

/// Returns the positions of all elements that aren't 0, one row for each.
Kernel nonZero(Call& call) {
    const Tensor x = call.value("x");
    const Shape steps = rowMajorSteps(x.type.shape);
    const std::int64_t count = x.type.count();
    std::vector<std::int64_t> found;
    for (std::int64_t i = 0; i < count; ++i)
        if (x.type.kind == Kind::real ? x.reals()[i] != 0 : x.integers()[i] != 0) found.push_back(i);
    Tensor result(
        {Kind::integer, {static_cast<std::int64_t>(found.size()), static_cast<std::int64_t>(steps.size())}});
    std::int32_t* to = result.integers();
    for (const std::int64_t place : found)
        for (std::size_t i = 0; i < steps.size(); ++i)
            *to++ = static_cast<std::int32_t>(place / steps[i] % x.type.shape[i]);
    return Kernel{.computedResults = {std::move(result)}};
}

/// Keeps a band around the diagonal of the last two dimensions, and clears the rest. "lower" and "upper" are
/// the widths of the band below and above the diagonal. -1 keeps everything on that side.
Kernel bandPart(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    if (shape.size() < 2) call.refuse("its input must have at least two dimensions");
    const std::int64_t below = call.integer("lower", -1), above = call.integer("upper", -1);
    const std::int64_t height = shape[shape.size() - 2], width = shape.back();
    const std::int64_t rows = product(shape, 0, shape.size() - 1);
    Kernel kernel;
    kernel.results = {x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        for (std::int64_t row = 0; row < rows; ++row) {
            const AnyElement* const from = run.in<AnyElement>(x) + row * width;
            AnyElement* const to = run.out<AnyElement>() + row * width;
            const std::int64_t diagonal = row % height;
            for (std::int64_t i = 0; i < width; ++i) {
                const bool isInBand =
                    (below < 0 || diagonal - i <= below) && (above < 0 || i - diagonal <= above);
                to[i] = isInBand ? from[i] : 0;
            }
        }
    };
    return kernel;
}

/// A dimension that is padded.
struct PaddedAxis {
    enum class Mode { constant, reflect, replicate };
    std::int64_t size, before, newSize;
    Mode mode;

    /// Returns the index from which element i of the result is copied, or -1 if it is filled with a constant.
    std::int64_t sourceOf(std::int64_t i) const {
        const std::int64_t place = i - before;
        if (place >= 0 && place < size) return place;
        if (mode == Mode::constant) return -1;
        if (mode == Mode::replicate) return place < 0 ? 0 : size - 1;
        return place < 0 ? -place : 2 * (size - 1) - place;
    }
};

Kernel pad(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const auto amounts = call.integers("pad");
    const std::string name = call.text("mode", "constant");
    using Mode = PaddedAxis::Mode;
    const Mode mode = name == "reflect"     ? Mode::reflect
                      : name == "replicate" ? Mode::replicate
                                            : Mode::constant;
    if (mode == Mode::constant && name != "constant") call.refuse("its mode is unknown");
    if (amounts.size() % 2 != 0 || amounts.size() / 2 > shape.size() || shape.empty())
        call.refuse("\"pad\" needs two numbers per dimension");
    const AnyElement constant = call.has("constant_val") ? elementFrom(call, "constant_val", x.type.kind) : 0;

    // "pad" holds the amounts before and after each of the last dimensions. The others aren't padded.
    const std::size_t unpadded = shape.size() - amounts.size() / 2;
    std::vector<PaddedAxis> axes;
    Shape newShape = shape;
    for (std::size_t i = 0; i < shape.size(); ++i) {
        const std::int64_t before = i < unpadded ? 0 : amounts[2 * (i - unpadded)],
                           after = i < unpadded ? 0 : amounts[2 * (i - unpadded) + 1];
        constexpr std::int64_t maxAmount = std::int64_t{1} << 31; // so that no size overflows
        const std::int64_t widest = std::max(before, after);
        const bool reflectsTooMuch = mode == Mode::reflect && widest > 0 && widest >= shape[i];
        if (std::min(before, after) < 0 || widest > maxAmount || reflectsTooMuch ||
            (mode == Mode::replicate && shape[i] == 0))
            call.refuse("\"pad\" is out of range");
        newShape[i] += before + after;
        axes.push_back({shape[i], before, newShape[i], mode});
    }
    // The result is filled line by line, along its last dimension.
    const PaddedAxis last = axes.back();
    axes.pop_back();
    const std::int64_t lines = checkedProduct({newShape.begin(), newShape.end() - 1});
    Kernel kernel;
    kernel.results = {{x.type.kind, std::move(newShape)}};
    kernel.run = [=](const Run& run) {
        parallelFor(lines, Cost{last.newSize}, [&](std::int64_t firstLine, std::int64_t endLine) {
            for (std::int64_t line = firstLine; line < endLine; ++line) {
                // Finds the line of the source. It is -1 if the whole line is filled with the constant.
                std::int64_t sourceLine = 0, step = 1, rest = line;
                for (auto axis = axes.rbegin(); axis != axes.rend(); ++axis) {
                    const std::int64_t source = axis->sourceOf(rest % axis->newSize);
                    rest /= axis->newSize;
                    sourceLine = source < 0 || sourceLine < 0 ? -1 : sourceLine + source * step;
                    step *= axis->size;
                }
                AnyElement* const to = run.out<AnyElement>() + line * last.newSize;
                if (sourceLine < 0) {
                    std::fill_n(to, last.newSize, constant);
                    continue;
                }
                const AnyElement* const from = run.in<AnyElement>(x) + sourceLine * last.size;
                const auto fillEdge = [&](std::int64_t start, std::int64_t end) {
                    for (std::int64_t i = start; i < end; ++i) {
                        const std::int64_t source = last.sourceOf(i);
                        to[i] = source < 0 ? constant : from[source];
                    }
                };
                fillEdge(0, last.before);
                std::copy_n(from, last.size, to + last.before);
                fillEdge(last.before + last.size, last.newSize);
            }
        });
    };
    return kernel;
}

} // namespace

void addDataMovement(KernelTable& table) {
    table["band_part"] = bandPart;
    table["concat"] = concat;
    table["crop"] = crop;
    table["expand_dims"] = expandDims;
    table["fill"] = [](Call& call) { return filledWithValue(call, call.integers("shape")); };
    table["fill_like"] = [](Call& call) { return filledWithValue(call, call.typeOf("ref_tensor").shape); };
    table["flatten2d"] = flatten2d;
    table["non_zero"] = nonZero;
    table["one_hot"] = oneHot;
    table["pad"] = pad;
    table["pixel_shuffle"] = [](Call& call) {
        return pixelShuffle(call, "upscale_factor", /*isInverse*/ false);
    };
    table["pixel_unshuffle"] = [](Call& call) {
        return pixelShuffle(call, "downscale_factor", /*isInverse*/ true);
    };
    table["range_1d"] = range;
    table["reshape"] = reshape;
    table["reverse"] = reverse;
    table["shape"] = shapeOf;
    table["sliding_windows"] = slidingWindows;
    table["split"] = split;
    table["squeeze"] = squeeze;
    table["stack"] = stack;
    table["tile"] = tile;
    table["transpose"] = transpose;
}

} // namespace platform::network
