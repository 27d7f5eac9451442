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

/// A part of a tensor. All vectors have one element for each dimension.
struct Slice {
    Shape shape;   ///< of the whole tensor
    Shape sizes;   ///< of the slice
    Shape strides; ///< from index to index; a stride of 2 skips every other one
    Shape begin;   ///< the first index; 0 if it becomes known only during a run
    /// The first indices that become known only during a run. If the slice would reach beyond the tensor, it
    /// is moved inside.
    std::optional<Operand> dynamicBegin;
    std::vector<bool> ignoresBegin; ///< whether the slice starts at the edge instead

    /// Returns the distance between neighbours in memory, for each dimension.
    Shape steps() const {
        Shape steps = rowMajorSteps(shape);
        for (std::size_t i = 0; i < steps.size(); ++i) steps[i] *= strides[i];
        return steps;
    }

    /// Returns the offset of the first element. `run` is needed only if there is a `dynamicBegin`.
    std::int64_t offset(const Run* run = nullptr) const {
        const std::int32_t* const dynamic =
            dynamicBegin && run ? run->in<std::int32_t>(*dynamicBegin) : nullptr;
        std::int64_t offset = 0, step = 1;
        for (std::size_t i = shape.size(); i-- > 0; step *= shape[i]) {
            std::int64_t first = begin[i];
            if (dynamic && !ignoresBegin[i]) {
                const std::int64_t extent = (sizes[i] - 1) * strides[i] + 1;
                first = dynamic[i] < 0 ? dynamic[i] + shape[i] : dynamic[i];
                first = std::clamp<std::int64_t>(first, 0, shape[i] - extent);
            }
            offset += first * step;
        }
        return offset;
    }

    /// Whether the slice is contiguous, so that nothing needs to be copied.
    bool isContiguous() const {
        // After the first dimension with several indices, the slice must contain everything.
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
    if (values.size() != rank) call.refuse(std::string(argument) + " needs one number per dimension");
    return values;
}

/// Returns the argument "begin", whose elements become known only during a run.
Operand dynamicBegin(Call& call, std::size_t rank) {
    const Operand begin = call.input("begin");
    if (begin.type != TensorType{Kind::integer, {static_cast<std::int64_t>(rank)}})
        call.refuse("\"begin\" needs one number per dimension");
    return begin;
}

/// Reads the arguments "begin", "end", "stride" and their masks. A masked start or end is ignored, and the
/// slice reaches to the edge of the tensor. If `isSqueezed` is set for a dimension, only its start index is
/// taken. If "begin" or "end" becomes known only during a run, the sizes of the slice may still be known from
/// its declared shape or from "update". Pass them as `knownSizes`. Without them, the operation is prepared
/// again in every prediction.
Slice sliceFromArguments(Call& call, const Shape& shape, const std::vector<bool>& isSqueezed,
                         const std::optional<Shape>& knownSizes) {
    const std::size_t rank = shape.size();
    Slice slice{.shape = shape,
                .sizes = Shape(rank, 1),
                .strides = perDimension(call, "stride", rank, 1),
                .begin = Shape(rank, 0)};
    const auto beginMask = perDimension(call, "begin_mask", rank, 0);
    const auto endMask = perDimension(call, "end_mask", rank, 0);
    for (const std::int64_t mask : beginMask) slice.ignoresBegin.push_back(mask != 0);

    if (knownSizes) {
        slice.dynamicBegin = dynamicBegin(call, rank);
        slice.sizes = *knownSizes;
        for (std::size_t i = 0; i < rank; ++i)
            if (slice.strides[i] < 1 || slice.sizes[i] < 1 ||
                (slice.sizes[i] - 1) * slice.strides[i] >= shape[i])
                call.refuse("the slice is out of range");
        return slice;
    }

    const auto begin = perDimension(call, "begin", rank, 0), end = perDimension(call, "end", rank, 0);
    for (std::size_t i = 0; i < rank; ++i) {
        const std::int64_t size = shape[i], stride = slice.strides[i];
        if (stride == 0) call.refuse("a stride is 0");
        std::int64_t first = begin[i] < 0 ? begin[i] + size : begin[i];
        std::int64_t last = end[i] < 0 ? end[i] + size : end[i];
        if (isSqueezed[i]) {
            if (slice.ignoresBegin[i]) first = 0;
            if (first < 0 || first >= size) call.refuse("an index is out of range");
            slice.begin[i] = first;
            slice.strides[i] = 1;
            continue;
        }
        // The slice goes from `first` up to, but not including, `last`. With a negative stride, it goes
        // backwards, and `last` is -1 if it includes index 0.
        const std::int64_t lowest = stride > 0 ? 0 : -1, highest = stride > 0 ? size : size - 1;
        first = std::clamp(first, lowest, highest);
        last = std::clamp(last, lowest, highest);
        if (slice.ignoresBegin[i]) first = stride > 0 ? lowest : highest;
        const bool ignoresEnd = endMask[i] != 0;
        if (ignoresEnd) last = stride > 0 ? highest : lowest;
        const std::int64_t distance = stride > 0 ? last - first : first - last, step = std::abs(stride);
        slice.begin[i] = first;
        slice.sizes[i] = distance > 0 ? (distance + step - 1) / step : 0;
    }
    return slice;
}

/// Returns for each dimension whether it is squeezed: only one of its indices is taken, and the result of the
/// operation lacks the dimension.
std::vector<bool> squeezeMask(Call& call, std::size_t rank) {
    std::vector<bool> isSqueezed;
    for (const std::int64_t mask : perDimension(call, "squeeze_mask", rank, 0))
        isSqueezed.push_back(mask != 0);
    return isSqueezed;
}

/// Returns the sizes of a slice without the dimensions that are squeezed.
Shape squeezed(const Shape& sizes, const std::vector<bool>& isSqueezed) {
    Shape result;
    for (std::size_t i = 0; i < sizes.size(); ++i)
        if (!isSqueezed[i]) result.push_back(sizes[i]);
    return result;
}

/// Does the reverse of `squeezed`. If only one row of a matrix is taken, for example, a result of the shape
/// [5] comes from a slice of the shape [1, 5]. Returns nothing if `shape` has too many or too few dimensions.
std::optional<Shape> unsqueezed(const Shape& shape, const std::vector<bool>& isSqueezed) {
    Shape sizes;
    auto next = shape.begin();
    for (const bool isMissing : isSqueezed) {
        if (!isMissing && next == shape.end()) return std::nullopt;
        sizes.push_back(isMissing ? 1 : *next++);
    }
    return next == shape.end() ? std::optional(sizes) : std::nullopt;
}

/// Returns the kernel that reads a slice. `result` is the shape of its result.
Kernel readSlice(const Operand& x, const Slice& slice, Shape result) {
    Kernel kernel;
    kernel.results = {{x.type.kind, std::move(result)}};
    if (kernel.results[0].count() == 0) {
        kernel.run = [](const Run&) {};
    } else if (!slice.dynamicBegin && slice.isContiguous()) {
        kernel.views = {{.input = x, .offset = slice.offset()}};
    } else {
        const StridedCopy copy(slice.sizes, slice.steps(), rowMajorSteps(slice.sizes));
        kernel.run = [=](const Run& run) {
            copy.run(run.in<AnyElement>(x) + slice.offset(&run), run.out<AnyElement>());
        };
    }
    return kernel;
}

Kernel sliceByIndex(Call& call) {
    const Operand x = call.input("x");
    const std::size_t rank = x.type.shape.size();
    const auto isSqueezed = squeezeMask(call, rank);
    const bool isDynamic = !call.isKnown("begin") || (call.has("end") && !call.isKnown("end"));
    // With the declared sizes, the slice can be prepared before its start and end are known.
    std::optional<Shape> knownSizes;
    if (const Shape declared = call.declared().shape; isDynamic && hasKnownSizes(declared))
        knownSizes = unsqueezed(declared, isSqueezed);
    const Slice slice = sliceFromArguments(call, x.type.shape, isSqueezed, knownSizes);
    return readSlice(x, slice, squeezed(slice.sizes, isSqueezed));
}

Kernel sliceBySize(Call& call) {
    const Operand x = call.input("x");
    const Shape& shape = x.type.shape;
    const std::size_t rank = shape.size();
    Slice slice{.shape = shape,
                .sizes = perDimension(call, "size", rank, -1),
                .strides = Shape(rank, 1),
                .begin = Shape(rank, 0),
                .ignoresBegin = std::vector<bool>(rank, false)};
    // A size of -1 reaches to the end of the tensor, so it requires a known start.
    const bool isDynamic = !call.isKnown("begin") && std::ranges::count(slice.sizes, -1) == 0;
    if (isDynamic)
        slice.dynamicBegin = dynamicBegin(call, rank);
    else
        slice.begin = perDimension(call, "begin", rank, 0);
    for (std::size_t i = 0; i < rank; ++i) {
        if (slice.begin[i] < 0) slice.begin[i] += shape[i];
        if (slice.sizes[i] == -1) slice.sizes[i] = shape[i] - slice.begin[i];
        if (slice.begin[i] < 0 || slice.sizes[i] < 0 || slice.begin[i] > shape[i] ||
            slice.sizes[i] > shape[i] - slice.begin[i])
            call.refuse("the slice is out of range");
    }
    return readSlice(x, slice, slice.sizes);
}

/// Returns a copy of "x" in which a slice is replaced by "update".
Kernel sliceUpdate(Call& call) {
    const Operand x = call.input("x"), update = call.input("update");
    const std::size_t rank = x.type.shape.size();
    const auto isSqueezed = squeezeMask(call, rank);
    const auto sizes = unsqueezed(update.type.shape, isSqueezed);
    if (!sizes || update.type.kind != x.type.kind) call.refuse("\"update\" doesn't match the slice");
    const bool isDynamic = !call.isKnown("begin") || !call.isKnown("end");
    const Slice slice = sliceFromArguments(call, x.type.shape, isSqueezed, isDynamic ? sizes : std::nullopt);
    if (slice.sizes != *sizes) call.refuse("\"update\" doesn't match the slice");
    const StridedCopy copy(slice.sizes, rowMajorSteps(slice.sizes), slice.steps());
    const auto bytes = static_cast<std::size_t>(x.type.bytes());
    Kernel kernel;
    kernel.results = {x.type};
    // If overwriting is allowed, the result may take the memory of any input of its own type. "update" is
    // still read after "x" has been copied, so it mustn't be such an input.
    kernel.mayOverwriteInput = update.type != x.type;
    kernel.run = [=](const Run& run) {
        AnyElement* const to = run.out<AnyElement>();
        if (to != run.in<AnyElement>(x)) std::memcpy(to, run.in<AnyElement>(x), bytes);
        copy.run(run.in<AnyElement>(update), to + slice.offset(&run));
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
