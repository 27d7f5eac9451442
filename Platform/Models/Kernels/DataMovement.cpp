#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/StridedCopy.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <set>
#include <utility>

// Elements are only moved, so their type doesn't matter: each is just four bytes.

namespace platform::network {
namespace {

using Element = std::int32_t;

/// Returns an operand in another shape, without copying its elements.
Kernel view(const Call& call, const Operand& x, Shape shape) {
    Kernel kernel;
    kernel.results = {{x.type.kind, std::move(shape)}};
    if (kernel.results[0].count() != x.type.count())
        call.refuse("the new shape doesn't hold as many elements");
    kernel.views = {{x, 0}};
    return kernel;
}

/// Copies the part of an operand that starts at element `offset`.
Kernel copy(const Operand& x, std::int64_t offset, const Shape& sizes, const Shape& steps, Shape result) {
    Kernel kernel;
    kernel.results = {{x.type.kind, std::move(result)}};
    const StridedCopy copy(sizes, steps, rowMajorSteps(sizes));
    kernel.run = [=](const Run& run) { copy.run(run.in<Element>(x) + offset, run.out<Element>()); };
    return kernel;
}

/// Returns a single number as the four bytes of an element of that kind.
Element elementFrom(Call& call, std::string_view argument, Kind kind) {
    const Tensor given = call.value(argument);
    if (given.type.count() != 1 || (given.type.kind == Kind::real && kind == Kind::integer))
        call.refuse(std::string(argument) + " must be a single number of the tensor's type");
    return given.type.kind == kind ? given.integers()[0]
                                   : std::bit_cast<Element>(static_cast<float>(given.integers()[0]));
}

// Shapes.

Kernel reshape(Call& call) {
    const Operand x = call.input("x");
    Shape shape = call.declared().shape;
    if (call.isKnown("shape") || !hasKnownSizes(shape)) {
        shape = call.integers("shape");
        // A size of 0 is taken from the dimension of the input at the same distance from the end. Before
        // opset 17 (a version of the operation set), the distance from the start counts. A size of -1 is what
        // remains for this dimension.
        const Shape& given = x.type.shape;
        const std::size_t shift = call.operation().opsetVersion >= 17 ? given.size() - shape.size() : 0;
        std::int64_t known = 1;
        std::int64_t* open = nullptr;
        for (std::size_t i = 0; i < shape.size(); ++i) {
            if (shape[i] == 0 && i + shift < given.size()) shape[i] = given[i + shift];
            if (shape[i] == -1 && !open)
                open = &shape[i];
            else if (shape[i] < 0 || __builtin_mul_overflow(known, shape[i], &known))
                call.refuse("the shape is impossible");
        }
        if (open) *open = known == 0 ? 0 : x.type.count() / known;
    }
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

Kernel squeeze(Call& call) {
    const Operand x = call.input("x");
    const auto removed = call.has("axes") ? axes(call, x.type.shape.size()) : std::set<std::size_t>{};
    Shape shape;
    for (std::size_t i = 0; i < x.type.shape.size(); ++i) {
        if (removed.contains(i) && x.type.shape[i] != 1) call.refuse("only dimensions of size 1 can go");
        if (call.has("axes") ? !removed.contains(i) : x.type.shape[i] != 1) shape.push_back(x.type.shape[i]);
    }
    return view(call, x, std::move(shape));
}

/// Turns a tensor into a matrix. The dimensions before an axis become its rows, the others its columns.
Kernel flatten2d(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const std::int64_t axis = call.integer("axis", 1), rank = static_cast<std::int64_t>(shape.size());
    if (axis < -rank || axis > rank) call.refuse("\"axis\" is outside the tensor");
    const auto middle = static_cast<std::size_t>(axis < 0 ? axis + rank : axis);
    return view(call, x, {product(shape, 0, middle), product(shape, middle, shape.size())});
}

Kernel shapeOf(Call& call) {
    const Shape shape = call.typeOf("x").shape;
    Tensor result({Kind::integer, {static_cast<std::int64_t>(shape.size())}});
    std::ranges::transform(shape, result.integers(),
                           [](std::int64_t size) { return static_cast<Element>(size); });
    Kernel kernel;
    kernel.known = {std::move(result)};
    return kernel;
}

// Rearranging.

Kernel transpose(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const Shape steps = rowMajorSteps(shape);
    const auto order = call.integers("perm");
    const auto dimensions = static_cast<std::int64_t>(shape.size());
    if (order.size() != shape.size() || axes(call, shape.size(), "perm").size() != shape.size())
        call.refuse("\"perm\" must name every dimension once");
    Shape sizes, from, moved;
    for (const std::int64_t place : order) {
        const auto axis = static_cast<std::size_t>(place < 0 ? place + dimensions : place);
        sizes.push_back(shape[axis]);
        from.push_back(steps[axis]);
        if (shape[axis] != 1) moved.push_back(static_cast<std::int64_t>(axis));
    }
    // Nothing has to be copied if only dimensions of size 1 change places.
    if (std::ranges::is_sorted(moved)) return view(call, x, std::move(sizes));
    return copy(x, 0, sizes, from, sizes);
}

Kernel reverse(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    Shape steps = rowMajorSteps(shape);
    const auto reversed = call.has("axes") ? axes(call, shape.size()) : std::set<std::size_t>{};
    std::int64_t offset = 0;
    for (std::size_t i = 0; i < shape.size(); ++i) {
        if (call.has("axes") && !reversed.contains(i)) continue;
        offset += std::max<std::int64_t>(shape[i] - 1, 0) * steps[i];
        steps[i] = -steps[i];
    }
    return copy(x, offset, shape, steps, shape);
}

Kernel tile(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const Shape steps = rowMajorSteps(shape);
    const auto times = call.integers("reps");
    if (times.size() != shape.size()) call.refuse("\"reps\" needs one number a dimension");
    // Every dimension becomes two: one for the repetitions, which read the same elements again (step 0), and
    // one for the elements.
    Shape sizes, from, result;
    for (std::size_t i = 0; i < shape.size(); ++i) {
        if (times[i] < 0) call.refuse("\"reps\" is negative");
        sizes.insert(sizes.end(), {times[i], shape[i]});
        from.insert(from.end(), {0, steps[i]});
        result.push_back(TensorType{Kind::real, {times[i], shape[i]}}.count());
    }
    return copy(x, 0, sizes, from, result);
}

/// Returns overlapping windows. With size 3, the elements 1 2 3 4 give the windows 1 2 3 and 2 3 4.
Kernel slidingWindows(Call& call) {
    const Operand x = call.input("x");
    Shape sizes = x.type.shape, from = rowMajorSteps(sizes);
    const std::size_t axis = call.axis(sizes.size());
    const std::int64_t size = call.integer("size"), stride = call.integer("stride", 1);
    if (size < 1 || stride < 1 || size > sizes[axis]) call.refuse("the windows don't fit the tensor");
    const auto place = static_cast<std::ptrdiff_t>(axis);
    const std::int64_t step = from[axis];
    sizes[axis] = (sizes[axis] - size) / stride + 1;
    from[axis] = step * stride;
    sizes.insert(sizes.begin() + place + 1, size);
    from.insert(from.begin() + place + 1, step);
    return copy(x, 0, sizes, from, sizes);
}

/// Removes rows and columns at the edges of the last two dimensions.
Kernel crop(Call& call) {
    const Operand x = call.input("x");
    Shape sizes = x.type.shape;
    const Shape steps = rowMajorSteps(sizes);
    if (sizes.size() < 2) call.refuse("it takes planes");
    std::int64_t offset = 0;
    std::size_t axis = sizes.size() - 2;
    for (const char* const argument : {"crop_height", "crop_width"}) {
        const auto edges = call.integers(argument);
        if (edges.size() != 2 || edges[0] < 0 || edges[1] < 0 || edges[0] + edges[1] > sizes[axis])
            call.refuse("there is less than it takes away");
        sizes[axis] -= edges[0] + edges[1];
        offset += edges[0] * steps[axis++];
    }
    return copy(x, offset, sizes, steps, sizes);
}

/// Interleaves groups of channels into larger planes. With a factor of 2, four channels of 3 × 3 elements
/// become one of 6 × 6. `isInverse` does the reverse.
Kernel pixelShuffle(Call& call, const char* argument, bool isInverse) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const std::int64_t factor = call.integer(argument);
    constexpr std::int64_t limit = 1 << 15;
    if (shape.size() != 4 || factor < 1 || factor > limit ||
        (isInverse ? shape[2] % factor != 0 || shape[3] % factor != 0 : shape[1] % (factor * factor) != 0))
        call.refuse("its factor doesn't fit the tensor");
    const std::int64_t channels = isInverse ? shape[1] : shape[1] / (factor * factor),
                       height = isInverse ? shape[2] / factor : shape[2],
                       width = isInverse ? shape[3] / factor : shape[3];
    // Both sides have the same six dimensions, in two orders.
    const Shape interleaved{shape[0], channels, height, factor, width, factor};
    const Shape separate{shape[0], channels, factor, factor, height, width};
    const Shape interleavedSteps = rowMajorSteps(interleaved), separateSteps = rowMajorSteps(separate);
    if (isInverse)
        return copy(x, 0, separate,
                    {interleavedSteps[0], interleavedSteps[1], interleavedSteps[3], interleavedSteps[5],
                     interleavedSteps[2], interleavedSteps[4]},
                    {shape[0], channels * factor * factor, height, width});
    return copy(x, 0, interleaved,
                {separateSteps[0], separateSteps[1], separateSteps[4], separateSteps[2], separateSteps[5],
                 separateSteps[3]},
                {shape[0], channels, height * factor, width * factor});
}

// Joining and splitting.

/// Copies each operand to its place in a common result.
Kernel concatenate(const std::vector<Operand>& parts, const std::vector<std::int64_t>& offsets,
                   const std::vector<Shape>& sizes, const Shape& steps, Shape result) {
    struct Part {
        Operand from;
        std::int64_t offset;
        StridedCopy copy;
    };
    std::vector<Part> copies;
    for (std::size_t i = 0; i < parts.size(); ++i)
        copies.push_back({parts[i], offsets[i], StridedCopy(sizes[i], rowMajorSteps(sizes[i]), steps)});
    Kernel kernel;
    kernel.results = {{parts[0].type.kind, std::move(result)}};
    kernel.run = [copies = std::move(copies)](const Run& run) {
        for (const Part& part : copies)
            part.copy.run(run.in<Element>(part.from), run.out<Element>() + part.offset);
    };
    return kernel;
}

Kernel concat(Call& call) {
    std::vector<Operand> parts = call.inputs("values");
    if (parts.empty()) call.refuse("there is nothing to join");
    // Scalars are joined to a list. Models compute most shapes that aren't constant like this.
    for (Operand& part : parts)
        if (part.type.shape.empty()) part.type.shape = {1};
    Shape result = parts[0].type.shape;
    const std::size_t axis = call.axis(result.size());
    if (parts.size() == 1) return view(call, parts[0], result);
    const bool alternates = call.boolean("interleave", false);
    // The sizes along the axis are added up. All other sizes must be equal.
    result[axis] = 0;
    for (const Operand& part : parts) {
        Shape rest = part.type.shape;
        if (rest.size() != result.size() || part.type.kind != parts[0].type.kind ||
            (alternates && part.type != parts[0].type))
            call.refuse("the values don't fit each other");
        result[axis] += std::exchange(rest[axis], result[axis]);
        rest[axis] = result[axis];
        if (rest != result) call.refuse("the values don't fit each other");
    }
    Shape steps = rowMajorSteps(result);
    std::vector<std::int64_t> offsets;
    std::vector<Shape> sizes;
    std::int64_t offset = 0;
    for (const Operand& part : parts) {
        offsets.push_back(offset);
        sizes.push_back(part.type.shape);
        // Interleaved parts start one step along the axis apart. Others start where the last one ends.
        offset += steps[axis] * (alternates ? 1 : part.type.shape[axis]);
    }
    if (alternates) steps[axis] *= static_cast<std::int64_t>(parts.size());
    return concatenate(parts, offsets, sizes, steps, std::move(result));
}

/// Joins tensors of the same shape along a new dimension.
Kernel stack(Call& call) {
    const std::vector<Operand> parts = call.inputs("values");
    if (parts.empty()) call.refuse("there is nothing to join");
    Shape result = parts[0].type.shape;
    const std::size_t axis = call.axis(result.size() + 1);
    result.insert(result.begin() + static_cast<std::ptrdiff_t>(axis),
                  static_cast<std::int64_t>(parts.size()));
    Shape steps = rowMajorSteps(result);
    const std::int64_t step = steps[axis];
    steps.erase(steps.begin() + static_cast<std::ptrdiff_t>(axis));
    std::vector<std::int64_t> offsets;
    for (const Operand& part : parts) {
        if (part.type != parts[0].type) call.refuse("the values don't fit each other");
        offsets.push_back(static_cast<std::int64_t>(offsets.size()) * step);
    }
    return concatenate(parts, offsets, std::vector(parts.size(), parts[0].type.shape), steps,
                       std::move(result));
}

Kernel split(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const std::size_t axis = call.axis(shape.size());
    std::vector<std::int64_t> sizes;
    if (call.has("split_sizes")) {
        sizes = call.integers("split_sizes");
    } else {
        const std::int64_t count = call.integer("num_splits");
        if (count < 1 || shape[axis] % count != 0) call.refuse("the parts would differ in size");
        if (count != static_cast<std::int64_t>(call.operation().results.size()))
            call.refuse("it has other results");
        sizes.assign(static_cast<std::size_t>(count), shape[axis] / count);
    }
    std::int64_t covered = 0;
    for (const std::int64_t size : sizes)
        if (size < 0 || (covered += size) > shape[axis]) call.refuse("the parts don't fit the tensor");
    if (covered != shape[axis] || sizes.size() != call.operation().results.size())
        call.refuse("the parts don't fit the tensor");

    Kernel kernel;
    // Parts that are contiguous in memory become views. Others are copied.
    const bool isContiguous = product(shape, 0, axis) == 1;
    if (!isContiguous && x.type.kind == Kind::half) call.refuse("its results have other shapes");
    const Shape steps = rowMajorSteps(shape);
    struct Part {
        std::int64_t offset;
        StridedCopy copy;
    };
    std::vector<Part> parts;
    std::int64_t offset = 0;
    for (const std::int64_t size : sizes) {
        Shape part = shape;
        part[axis] = size;
        if (isContiguous)
            kernel.views.push_back({x, offset});
        else
            parts.push_back({offset, StridedCopy(part, steps, rowMajorSteps(part))});
        kernel.results.push_back({x.type.kind, std::move(part)});
        offset += size * steps[axis];
    }
    if (!isContiguous)
        kernel.run = [=](const Run& run) {
            for (std::size_t i = 0; i < parts.size(); ++i)
                parts[i].copy.run(run.in<Element>(x) + parts[i].offset, run.out<Element>(i));
        };
    return kernel;
}

// Making elements.

Kernel filled(TensorType type, Element element) {
    const std::int64_t count = type.count();
    Kernel kernel;
    kernel.results = {std::move(type)};
    kernel.run = [=](const Run& run) { std::fill_n(run.out<Element>(), count, element); };
    return kernel;
}

Kernel fill(Call& call) {
    const Kind kind = call.has("value") ? call.typeOf("value").kind : Kind::real;
    return filled({kind, call.integers("shape")}, call.has("value") ? elementFrom(call, "value", kind) : 0);
}

Kernel fillLike(Call& call) {
    const Kind kind = call.has("value") ? call.typeOf("value").kind : Kind::real;
    return filled({kind, call.typeOf("ref_tensor").shape},
                  call.has("value") ? elementFrom(call, "value", kind) : 0);
}

Kernel range(Call& call) {
    constexpr double limit = 1 << 26; // a longer range is taken for an endless one
    const bool isReal = call.typeOf("end").kind == Kind::real;
    const double start = call.has("start") ? static_cast<double>(call.real("start")) : 0;
    const double end = static_cast<double>(call.real("end"));
    const double step = call.has("step") ? static_cast<double>(call.real("step")) : 1;
    const double count = std::ceil((end - start) / step);
    if (step == 0 || !(count < limit)) call.refuse("the range has no end");
    Tensor result({isReal ? Kind::real : Kind::integer, {count > 0 ? static_cast<std::int64_t>(count) : 0}});
    for (std::int64_t i = 0; i < result.type.shape[0]; ++i) {
        const double value = start + static_cast<double>(i) * step;
        if (isReal)
            result.reals()[i] = static_cast<float>(value);
        else
            result.integers()[i] = static_cast<Element>(value);
    }
    Kernel kernel;
    kernel.known = {std::move(result)};
    return kernel;
}

/// Replaces each index by a vector that is `on_value` at this index and `off_value` everywhere else.
Kernel oneHot(Call& call) {
    const Operand indices = call.input("indices");
    const std::int64_t size = call.integer("one_hot_vector_size");
    Shape shape = indices.type.shape;
    if (indices.type.kind != Kind::integer || size < 0) call.refuse("the indexes don't fit");
    const std::size_t axis = call.has("axis") ? call.axis(shape.size() + 1) : shape.size();
    const std::int64_t outer = product(shape, 0, axis), inner = product(shape, axis, shape.size());
    shape.insert(shape.begin() + static_cast<std::ptrdiff_t>(axis), size);
    const Kind kind = call.has("on_value") ? call.typeOf("on_value").kind : Kind::integer;
    const Element off = call.has("off_value") ? elementFrom(call, "off_value", kind) : 0;
    const Element on = call.has("on_value") ? elementFrom(call, "on_value", kind) : 1;
    Kernel kernel = filled({kind, std::move(shape)}, off);
    kernel.run = [=, background = kernel.run](const Run& run) {
        background(run);
        const Element* const hot = run.in<Element>(indices);
        for (std::int64_t i = 0; i < outer; ++i)
            for (std::int64_t j = 0; j < inner; ++j) {
                const std::int64_t place = hot[i * inner + j];
                if (place >= 0 && place < size) run.out<Element>()[(i * size + place) * inner + j] = on;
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
    Element* to = result.integers();
    for (const std::int64_t place : found)
        for (std::size_t i = 0; i < steps.size(); ++i)
            *to++ = static_cast<Element>(place / steps[i] % x.type.shape[i]);
    Kernel kernel;
    kernel.known = {std::move(result)};
    return kernel;
}

/// Keeps a band around the diagonal of the last two dimensions, and clears the rest. "lower" and "upper" are
/// the widths of the band below and above the diagonal. -1 keeps everything on that side.
Kernel bandPart(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    if (shape.size() < 2) call.refuse("it takes matrices");
    const std::int64_t below = call.integer("lower", -1), above = call.integer("upper", -1);
    const std::int64_t height = shape[shape.size() - 2], width = shape.back();
    const std::int64_t rows = product(shape, 0, shape.size() - 1);
    Kernel kernel;
    kernel.results = {x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        for (std::int64_t row = 0; row < rows; ++row) {
            const Element* const from = run.in<Element>(x) + row * width;
            Element* const to = run.out<Element>() + row * width;
            const std::int64_t diagonal = row % height;
            for (std::int64_t i = 0; i < width; ++i)
                to[i] = (below < 0 || diagonal - i <= below) && (above < 0 || i - diagonal <= above) ? from[i]
                                                                                                     : 0;
        }
    };
    return kernel;
}

/// A padded dimension. The call operator returns the index of the source for each element of the result.
struct Padded {
    enum class Mode { constant, reflect, replicate };
    std::int64_t size, before, newSize;
    Mode mode;

    /// Returns -1 for padding that is filled with a constant.
    std::int64_t operator()(std::int64_t i) const {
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
    using Mode = Padded::Mode;
    const Mode mode = name == "reflect"     ? Mode::reflect
                      : name == "replicate" ? Mode::replicate
                                            : Mode::constant;
    if (mode == Mode::constant && name != "constant") call.refuse("its mode is unknown");
    if (amounts.size() % 2 != 0 || amounts.size() / 2 > shape.size() || shape.empty())
        call.refuse("\"pad\" needs two numbers a dimension");
    const Element constant = call.has("constant_val") ? elementFrom(call, "constant_val", x.type.kind) : 0;

    // "pad" holds the amounts before and after each of the last dimensions.
    const std::size_t untouched = shape.size() - amounts.size() / 2;
    std::vector<Padded> dimensions;
    Shape result = shape;
    for (std::size_t i = 0; i < shape.size(); ++i) {
        const std::size_t at = i < untouched ? 0 : 2 * (i - untouched);
        const std::int64_t before = i < untouched ? 0 : amounts[at],
                           after = i < untouched ? 0 : amounts[at + 1];
        if (std::min(before, after) < 0 || std::max(before, after) > std::int64_t{1} << 31 ||
            (mode == Mode::reflect && std::max(before, after) >= std::max<std::int64_t>(shape[i], 1)) ||
            (mode == Mode::replicate && shape[i] == 0))
            call.refuse("\"pad\" doesn't fit the tensor");
        result[i] += before + after;
        dimensions.push_back({shape[i], before, result[i], mode});
    }
    const Padded last = dimensions.back();
    const std::int64_t lines = TensorType{Kind::real, {result.begin(), result.end() - 1}}.count();
    Kernel kernel;
    kernel.results = {{x.type.kind, std::move(result)}};
    kernel.run = [=](const Run& context) {
        parallelFor(lines, last.newSize, [&](std::int64_t first, std::int64_t end) {
            for (std::int64_t line = first; line < end; ++line) {
                // Finds the line of the source. The offset is -1 if the whole line is filled with the
                // constant.
                std::int64_t offset = 0, step = last.size, rest = line;
                for (std::size_t i = dimensions.size() - 1; i-- > 0;) {
                    const Padded& dimension = dimensions[i];
                    const std::int64_t source = dimension(rest % dimension.newSize);
                    rest /= dimension.newSize;
                    offset = source < 0 || offset < 0 ? -1 : offset + source * step;
                    step *= dimension.size;
                }
                Element* const to = context.out<Element>() + line * last.newSize;
                if (offset < 0) {
                    std::fill_n(to, last.newSize, constant);
                    continue;
                }
                const Element* const from = context.in<Element>(x) + offset;
                const auto edge = [&](std::int64_t start, std::int64_t stop) {
                    for (std::int64_t i = start; i < stop; ++i) {
                        const std::int64_t source = last(i);
                        to[i] = source < 0 ? constant : from[source];
                    }
                };
                edge(0, last.before);
                std::copy_n(from, last.size, to + last.before);
                edge(last.before + last.size, last.newSize);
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
    table["fill"] = fill;
    table["fill_like"] = fillLike;
    table["flatten2d"] = flatten2d;
    table["non_zero"] = nonZero;
    table["one_hot"] = oneHot;
    table["pad"] = pad;
    table["pixel_shuffle"] = [](Call& call) { return pixelShuffle(call, "upscale_factor", false); };
    table["pixel_unshuffle"] = [](Call& call) { return pixelShuffle(call, "downscale_factor", true); };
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
