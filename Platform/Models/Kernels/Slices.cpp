#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/StridedCopy.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <vector>

namespace platform::network {
namespace {

using Element = std::int32_t; // of any type: elements are only moved here

/// A part of a tensor. In each dimension, it has `sizes` elements that are `strides` apart. If the start
/// becomes known only during a run, it is moved inside the tensor if necessary.
struct Slice {
    Shape shape; ///< of the whole tensor
    Shape sizes;
    Shape strides;
    Shape begin;
    std::vector<bool> isMasked; ///< whether a dimension starts at its edge and ignores `dynamicBegin`
    std::optional<Operand> dynamicBegin;

    Shape steps() const {
        Shape steps = rowMajorSteps(shape);
        for (std::size_t i = 0; i < steps.size(); ++i) steps[i] *= strides[i];
        return steps;
    }

    std::int64_t offset(const Run* run) const {
        const Element* const given = dynamicBegin && run ? run->in<Element>(*dynamicBegin) : nullptr;
        std::int64_t offset = 0, step = 1;
        for (std::size_t i = shape.size(); i-- > 0; step *= shape[i]) {
            std::int64_t first = begin[i];
            if (given && !isMasked[i]) {
                first = given[i] < 0 ? given[i] + shape[i] : given[i];
                first = std::clamp<std::int64_t>(first, 0, shape[i] - (sizes[i] - 1) * strides[i] - 1);
            }
            offset += first * step;
        }
        return offset;
    }

    /// Whether the slice is contiguous, so that nothing needs to be copied.
    bool isContiguous() const {
        std::size_t i = 0;
        while (i < shape.size() && sizes[i] == 1) ++i;
        if (i < shape.size() && strides[i] != 1) return false;
        for (++i; i < shape.size(); ++i)
            if (sizes[i] != shape[i] || strides[i] != 1) return false;
        return true;
    }
};

std::vector<std::int64_t> perDimension(Call& call, std::string_view argument, std::size_t rank,
                                       std::int64_t fallback) {
    auto values = call.integers(argument, std::vector(rank, fallback));
    if (values.size() != rank) call.refuse(std::string(argument) + " needs one number a dimension");
    return values;
}

/// Returns the slice that the arguments describe: "begin", "end", "stride" and their masks. In a squeezed
/// dimension, only one index is taken. If the start or the end isn't known yet, `dynamicSizes` must be the
/// size of the slice.
Slice sliceByIndex(Call& call, const Shape& shape, const std::vector<bool>& single,
                   const Shape* dynamicSizes) {
    const std::size_t rank = shape.size();
    Slice slice{shape, Shape(rank, 1), perDimension(call, "stride", rank, 1), Shape(rank, 0), {}, {}};
    const auto beginMask = perDimension(call, "begin_mask", rank, 0);
    const auto endMask = perDimension(call, "end_mask", rank, 0);
    for (const std::int64_t mask : beginMask) slice.isMasked.push_back(mask != 0);

    if (dynamicSizes) {
        slice.dynamicBegin = call.input("begin");
        if (slice.dynamicBegin->type != TensorType{Kind::integer, {static_cast<std::int64_t>(rank)}})
            call.refuse("\"begin\" needs one number a dimension");
        slice.sizes = *dynamicSizes;
        for (std::size_t i = 0; i < rank; ++i)
            if (slice.strides[i] < 1 || slice.sizes[i] < 1 ||
                (slice.sizes[i] - 1) * slice.strides[i] >= shape[i])
                call.refuse("the slice doesn't fit the tensor");
        return slice;
    }

    const auto begin = perDimension(call, "begin", rank, 0), end = perDimension(call, "end", rank, 0);
    for (std::size_t i = 0; i < rank; ++i) {
        const std::int64_t size = shape[i], stride = slice.strides[i];
        if (stride == 0) call.refuse("a stride is 0");
        std::int64_t first = begin[i] < 0 ? begin[i] + size : begin[i];
        std::int64_t last = end[i] < 0 ? end[i] + size : end[i];
        if (single[i]) {
            if (slice.isMasked[i]) first = 0;
            if (first < 0 || first >= size) call.refuse("an index is outside the tensor");
            slice.begin[i] = first;
            slice.strides[i] = 1;
            continue;
        }
        // A negative stride goes backwards. Its end may be -1, just before the first element.
        const std::int64_t lowest = stride > 0 ? 0 : -1, highest = stride > 0 ? size : size - 1;
        first = slice.isMasked[i] ? (stride > 0 ? lowest : highest) : std::clamp(first, lowest, highest);
        last = endMask[i] != 0 ? (stride > 0 ? highest : lowest) : std::clamp(last, lowest, highest);
        const std::int64_t distance = stride > 0 ? last - first : first - last, step = std::abs(stride);
        slice.begin[i] = first;
        slice.sizes[i] = distance > 0 ? (distance + step - 1) / step : 0;
    }
    return slice;
}

std::vector<bool> squeezedDimensions(Call& call, std::size_t rank) {
    std::vector<bool> single;
    for (const std::int64_t mask : perDimension(call, "squeeze_mask", rank, 0)) single.push_back(mask != 0);
    return single;
}

/// Removes the dimensions in which only one index is taken.
Shape squeezed(const Shape& sizes, const std::vector<bool>& single) {
    Shape result;
    for (std::size_t i = 0; i < sizes.size(); ++i)
        if (!single[i]) result.push_back(sizes[i]);
    return result;
}

/// Does the reverse of `squeezed`: returns the sizes of the slice from which a result of that shape comes.
/// Empty if the result has too many or too few dimensions.
std::optional<Shape> unsqueezed(const Shape& shape, const std::vector<bool>& single) {
    Shape sizes;
    auto next = shape.begin();
    for (const bool isSingle : single) {
        if (!isSingle && next == shape.end()) return std::nullopt;
        sizes.push_back(isSingle ? 1 : *next++);
    }
    return next == shape.end() ? std::optional(sizes) : std::nullopt;
}

Kernel read(const Operand& x, const Slice& slice, Shape result) {
    Kernel kernel;
    kernel.results = {{x.type.kind, std::move(result)}};
    if (kernel.results[0].count() == 0) {
        kernel.run = [](const Run&) {};
    } else if (!slice.dynamicBegin && slice.isContiguous()) {
        kernel.views = {{x, slice.offset(nullptr)}};
    } else {
        const StridedCopy copy(slice.sizes, slice.steps(), rowMajorSteps(slice.sizes));
        kernel.run = [=](const Run& run) {
            copy.run(run.in<Element>(x) + slice.offset(&run), run.out<Element>());
        };
    }
    return kernel;
}

Kernel sliceByIndex(Call& call) {
    const Operand x = call.input("x");
    const std::size_t rank = x.type.shape.size();
    const auto single = squeezedDimensions(call, rank);
    const bool isDynamic = !call.isKnown("begin") || (call.has("end") && !call.isKnown("end"));
    std::optional<Shape> sizes;
    if (const Shape declared = call.declared().shape; isDynamic && hasKnownSizes(declared))
        sizes = unsqueezed(declared, single);
    const Slice slice = sliceByIndex(call, x.type.shape, single, sizes ? &*sizes : nullptr);
    return read(x, slice, squeezed(slice.sizes, single));
}

Kernel sliceBySize(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const std::size_t rank = shape.size();
    Slice slice{shape,          perDimension(call, "size", rank, -1), Shape(rank, 1),
                Shape(rank, 0), std::vector<bool>(rank, false),       {}};
    // A size of -1 reaches to the end of the tensor, so it requires a known start.
    const bool isDynamic = !call.isKnown("begin") && std::ranges::count(slice.sizes, -1) == 0;
    if (isDynamic) {
        slice.dynamicBegin = call.input("begin");
        if (slice.dynamicBegin->type != TensorType{Kind::integer, {static_cast<std::int64_t>(rank)}})
            call.refuse("\"begin\" needs one number a dimension");
    } else {
        slice.begin = perDimension(call, "begin", rank, 0);
    }
    for (std::size_t i = 0; i < rank; ++i) {
        if (slice.begin[i] < 0) slice.begin[i] += shape[i];
        if (slice.sizes[i] == -1) slice.sizes[i] = shape[i] - slice.begin[i];
        if (slice.begin[i] < 0 || slice.sizes[i] < 0 || slice.begin[i] > shape[i] ||
            slice.sizes[i] > shape[i] - slice.begin[i])
            call.refuse("the slice doesn't fit the tensor");
    }
    return read(x, slice, slice.sizes);
}

/// Returns a copy of "x" in which a slice is replaced by "update".
Kernel sliceUpdate(Call& call) {
    const Operand x = call.input("x"), update = call.input("update");
    const std::size_t rank = x.type.shape.size();
    const auto single = squeezedDimensions(call, rank);
    const auto sizes = unsqueezed(update.type.shape, single);
    if (!sizes || update.type.kind != x.type.kind) call.refuse("\"update\" doesn't fit the slice");
    const bool isDynamic = !call.isKnown("begin") || !call.isKnown("end");
    const Slice slice = sliceByIndex(call, x.type.shape, single, isDynamic ? &*sizes : nullptr);
    if (slice.sizes != *sizes) call.refuse("\"update\" doesn't fit the slice");
    const StridedCopy copy(slice.sizes, rowMajorSteps(slice.sizes), slice.steps());
    const auto bytes = static_cast<std::size_t>(x.type.count()) * sizeof(Element);
    Kernel kernel;
    kernel.results = {x.type};
    // An update of the tensor's own type covers all of it, and must not be overwritten before it is read.
    kernel.mayOverwriteInput = update.type != x.type;
    kernel.run = [=](const Run& run) {
        Element* const to = run.out<Element>();
        if (to != run.in<Element>(x)) std::memcpy(to, run.in<Element>(x), bytes);
        copy.run(run.in<Element>(update), to + slice.offset(&run));
    };
    return kernel;
}

} // namespace

void addSlices(KernelTable& table) {
    table["slice_by_index"] = sliceByIndex;
    table["slice_by_size"] = sliceBySize;
    table["slice_update"] = sliceUpdate;
}

} // namespace platform::network
