#include "Platform/Models/Float16.h"
#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <optional>

namespace platform::network {
namespace {

using Integer = std::int32_t;

/// Returns the argument "indices". Refuses the call if it doesn't hold integers.
Operand indexOperand(Call& call) {
    Operand indices = call.input("indices");
    if (indices.type.kind != Kind::integer) call.refuse("the indices must be integers");
    return indices;
}

/// Converts an index to a valid position. A negative index counts from the end. An index out of range becomes
/// the nearest position, because models compute such indices for positions that they mask out afterwards.
std::int64_t clampedIndex(Integer index, std::int64_t size) {
    return std::clamp<std::int64_t>(index < 0 ? index + size : index, 0, size - 1);
}

/// Returns the number of leading dimensions that two tensors share as batches. Each batch has its own
/// indices.
std::size_t batchDimensions(Call& call, const Shape& xShape, const Shape& indicesShape, std::size_t limit) {
    const std::int64_t given = call.integer("batch_dims", 0);
    if (given < 0 ||
        static_cast<std::size_t>(given) > std::min({xShape.size(), indicesShape.size(), limit}) ||
        !std::equal(xShape.begin(), xShape.begin() + given, indicesShape.begin()))
        call.refuse("its batch dimensions don't match");
    return static_cast<std::size_t>(given);
}

/// Returns the sizes from `first` up to, but not including, `last`.
Shape partOf(const Shape& shape, std::size_t first, std::size_t last) {
    return {shape.begin() + static_cast<std::ptrdiff_t>(first),
            shape.begin() + static_cast<std::ptrdiff_t>(last)};
}

Shape joined(std::initializer_list<Shape> parts) {
    Shape shape;
    for (const Shape& part : parts) shape.insert(shape.end(), part.begin(), part.end());
    return shape;
}

void copyElements(const AnyElement* from, AnyElement* to, std::int64_t count) {
    if (count == 1)
        *to = *from; // faster than a call of memcpy
    else
        std::memcpy(to, from, static_cast<std::size_t>(count) * sizeof *to);
}

/// Takes slices of a tensor, one for each index along an axis. With axis 0, these are rows of a table.
Kernel gather(Call& call) {
    const Operand indices = indexOperand(call);
    // "x" may be an embedding table, which is large and of which only a few rows are read. So weights in half
    // precision or in 8 bits aren't converted as a whole, and `x` only tells their type.
    const auto half = call.halfPrecision("x");
    const auto eightBits = call.eightBits("x");
    const Operand x = half || eightBits ? Operand{.type = call.typeOf("x")} : call.input("x");
    const Shape& shape = x.type.shape;
    if (shape.empty()) call.refuse("its input is a scalar or empty");
    const std::size_t axis = call.has("axis") ? call.axis(shape.size()) : 0;
    const std::size_t batchRank = batchDimensions(call, shape, indices.type.shape, axis);
    const std::int64_t batches = product(shape, 0, batchRank), outer = product(shape, batchRank, axis);
    const std::int64_t size = shape[axis], inner = product(shape, axis + 1);
    const std::int64_t count = product(indices.type.shape, batchRank); // indices in a batch
    Shape result =
        joined({partOf(shape, 0, axis), partOf(indices.type.shape, batchRank, indices.type.shape.size()),
                partOf(shape, axis + 1, shape.size())});
    Kernel kernel;
    kernel.results = {{x.type.kind, std::move(result)}};
    if (size == 0 && kernel.results[0].count() > 0) call.refuse("its input is a scalar or empty");
    kernel.run = [=](const Run& run) {
        parallelFor(batches * outer * count, Cost{inner}, [&](std::int64_t first, std::int64_t last) {
            // Each step copies one slice. The result has `outer` blocks for each batch, and a block has
            // `count` slices: one for each index.
            for (std::int64_t slice = first; slice < last; ++slice) {
                const std::int64_t block = slice / count, batch = block / outer;
                const Integer index = run.in<Integer>(indices)[batch * count + slice % count];
                const std::int64_t start = (block * size + clampedIndex(index, size)) * inner,
                                   to = slice * inner;
                if (eightBits)
                    eightBits->read(start, inner, run.out<float>() + to);
                else if (half)
                    convert(half.get() + start, run.out<float>() + to, static_cast<std::size_t>(inner));
                else
                    copyElements(run.in<AnyElement>(x) + start, run.out<AnyElement>() + to, inner);
            }
        });
    };
    return kernel;
}

/// The sizes of a tensor and of another one that holds indices for it. They may differ only along one axis.
struct AlongAxis {
    std::int64_t outer;       ///< the product of the sizes before the axis
    std::int64_t size;        ///< the size of the tensor along the axis
    std::int64_t indicesSize; ///< the size of the indices along the axis
    std::int64_t inner;       ///< the product of the sizes after the axis
};

AlongAxis alongAxis(Call& call, const Shape& shape, const Shape& indicesShape) {
    const std::size_t axis = call.has("axis") ? call.axis(shape.size()) : 0;
    if (indicesShape.size() != shape.size() || shape.empty()) call.refuse("the indices have the wrong shape");
    for (std::size_t i = 0; i < shape.size(); ++i)
        if (i != axis && indicesShape[i] != shape[i]) call.refuse("the indices have the wrong shape");
    if (shape[axis] == 0 && indicesShape[axis] != 0) call.refuse("the indices have the wrong shape");
    return {.outer = product(shape, 0, axis),
            .size = shape[axis],
            .indicesSize = indicesShape[axis],
            .inner = product(shape, axis + 1)};
}

/// Takes single elements along an axis. Each element of the result has its own index.
Kernel gatherAlongAxis(Call& call) {
    const Operand x = call.input("x"), indices = indexOperand(call);
    const auto [outer, size, indicesSize, inner] = alongAxis(call, x.type.shape, indices.type.shape);
    Kernel kernel;
    kernel.results = {{x.type.kind, indices.type.shape}};
    kernel.run = [=](const Run& run) {
        const Integer* index = run.in<Integer>(indices);
        AnyElement* to = run.out<AnyElement>();
        for (std::int64_t i = 0; i < outer; ++i) {
            const AnyElement* const from = run.in<AnyElement>(x) + i * size * inner;
            for (std::int64_t j = 0; j < indicesSize; ++j)
                for (std::int64_t k = 0; k < inner; ++k)
                    *to++ = from[clampedIndex(*index++, size) * inner + k];
        }
    };
    return kernel;
}

/// Positions in a tensor, each of which takes several indices. For example, the indices [2, 5] refer to row 2
/// and column 5.
struct Positions {
    Shape sizes;            ///< of the dimensions that the indices refer to
    std::int64_t count;     ///< number of positions in each batch
    std::int64_t sliceSize; ///< number of elements at each position
};

Positions positions(Call& call, const Shape& shape, const Shape& indicesShape, std::size_t batchRank) {
    const std::int64_t indicesPerPosition = indicesShape.empty() ? -1 : indicesShape.back();
    if (indicesPerPosition < 0 || indicesPerPosition > static_cast<std::int64_t>(shape.size() - batchRank) ||
        indicesShape.size() <= batchRank)
        call.refuse("the indices have the wrong shape");
    const std::size_t end = batchRank + static_cast<std::size_t>(indicesPerPosition);
    return {.sizes = partOf(shape, batchRank, end),
            .count = product(indicesShape, batchRank, indicesShape.size() - 1),
            .sliceSize = product(shape, end)};
}

/// Takes the elements or slices at certain `Positions`, such as row 2 and column 5.
Kernel gatherNd(Call& call) {
    const Operand x = call.input("x"), indices = indexOperand(call);
    const Shape& shape = x.type.shape;
    const std::size_t batchRank = batchDimensions(call, shape, indices.type.shape, shape.size());
    const auto [sizes, count, sliceSize] = positions(call, shape, indices.type.shape, batchRank);
    const std::int64_t batches = product(shape, 0, batchRank), batchSize = product(shape, batchRank);
    Kernel kernel;
    const Shape positionsShape = partOf(indices.type.shape, 0, indices.type.shape.size() - 1),
                sliceShape = partOf(shape, batchRank + sizes.size(), shape.size());
    kernel.results = {{x.type.kind, joined({positionsShape, sliceShape})}};
    if (batchSize == 0 && kernel.results[0].count() > 0) call.refuse("its input is a scalar or empty");
    kernel.run = [=](const Run& run) {
        const Integer* index = run.in<Integer>(indices);
        AnyElement* to = run.out<AnyElement>();
        for (std::int64_t i = 0; i < batches * count; ++i, to += sliceSize) {
            std::int64_t position = 0;
            for (const std::int64_t size : sizes) position = position * size + clampedIndex(*index++, size);
            const AnyElement* const batchStart = run.in<AnyElement>(x) + i / count * batchSize;
            copyElements(batchStart + position * sliceSize, to, sliceSize);
        }
    };
    return kernel;
}

// Scattering: changes the elements at certain positions. Positions outside the tensor are ignored.

enum class Mode { update, add, sub, mul, div, max, min };

Mode modeOf(Call& call) {
    static const std::map<std::string, Mode, std::less<>> modes{
        {"update", Mode::update}, {"add", Mode::add}, {"sub", Mode::sub}, {"mul", Mode::mul},
        {"div", Mode::div},       {"max", Mode::max}, {"min", Mode::min}};
    const auto found = modes.find(call.text("mode", "add"));
    if (found == modes.end()) call.refuse("its mode is unknown");
    return found->second;
}

/// Changes elements in place. `mode` tells how each is combined with the corresponding number in `with`.
/// `Wide` is the type for the calculation, in which integers don't overflow.
template<typename T, typename Wide>
void changeAll(Mode mode, T* to, const T* with, std::int64_t count) {
    const auto change = [&](auto function) {
        for (std::int64_t i = 0; i < count; ++i) to[i] = static_cast<T>(function(Wide{to[i]}, Wide{with[i]}));
    };
    switch (mode) {
    case Mode::update:
        return change([](Wide, Wide b) { return b; });
    case Mode::add:
        return change([](Wide a, Wide b) { return a + b; });
    case Mode::sub:
        return change([](Wide a, Wide b) { return a - b; });
    case Mode::mul:
        return change([](Wide a, Wide b) { return a * b; });
    case Mode::div:
        return change([](Wide a, Wide b) { return std::is_integral_v<T> && b == 0 ? 0 : a / b; });
    case Mode::max:
        return change([](Wide a, Wide b) { return a < b ? b : a; });
    case Mode::min:
        return change([](Wide a, Wide b) { return a > b ? b : a; });
    }
}

/// The arguments that all scatter operations have in common.
class Scatter {
public:
    explicit Scatter(Call& call)
        : data(call.input("data")),
          indices(indexOperand(call)),
          updates(call.input("updates")),
          mode_(modeOf(call)) {
        if (updates.type.kind != data.type.kind) call.refuse("the updates have a different element type");
    }

    Operand data, indices, updates;

    /// Changes `count` elements of the result, from index `first` on. `firstUpdate` is the index of the first
    /// element of "updates" that is used for them.
    void change(const Run& run, std::int64_t first, std::int64_t firstUpdate, std::int64_t count) const {
        if (data.type.kind == Kind::real)
            changeAll<float, float>(mode_, run.out<float>() + first, run.in<float>(updates) + firstUpdate,
                                    count);
        else
            changeAll<Integer, /*Wide=*/std::int64_t>(mode_, run.out<Integer>() + first,
                                                      run.in<Integer>(updates) + firstUpdate, count);
    }

    /// Returns a kernel that copies the data to the result and then calls body(*this, run).
    template<typename Body>
    Kernel kernel(const Call& call, const Shape& updatesShape, Body body) const {
        if (updates.type.shape != updatesShape) call.refuse("the updates have the wrong shape");
        Kernel kernel;
        kernel.results = {data.type};
        // If overwriting is allowed, the result may take the memory of any input of its own type. The updates
        // and the indices are still read after the data has been copied, so neither may be such an input.
        kernel.mayOverwriteInput = updates.type != data.type && indices.type != data.type;
        const auto bytes = static_cast<std::size_t>(data.type.bytes());
        kernel.run = [*this, bytes, body](const Run& run) {
            if (run.out<AnyElement>() != run.in<AnyElement>(data))
                std::memcpy(run.out<AnyElement>(), run.in<AnyElement>(data), bytes);
            body(*this, run);
        };
        return kernel;
    }

private:
    Mode mode_;
};

/// Converts an index to a position; negative ones count from the end. Returns nothing if it is out of range.
std::optional<std::int64_t> positionOf(Integer index, std::int64_t size) {
    const std::int64_t position = index < 0 ? index + size : index;
    return position >= 0 && position < size ? std::optional(position) : std::nullopt;
}

/// Changes slices of a tensor, one for each index along an axis. A slice consists of pieces of `inner`
/// adjacent elements, one in each of the `outer` blocks.
Kernel scatterSlices(Call& call) {
    const Scatter scatter(call);
    const Shape& shape = scatter.data.type.shape;
    const std::size_t axis = call.has("axis") ? call.axis(shape.size()) : 0;
    if (shape.empty()) call.refuse("its input must not be a scalar");
    const Shape updatesShape =
        joined({partOf(shape, 0, axis), scatter.indices.type.shape, partOf(shape, axis + 1, shape.size())});
    const std::int64_t outer = product(shape, 0, axis), size = shape[axis],
                       indexCount = scatter.indices.type.count(), inner = product(shape, axis + 1);
    return scatter.kernel(call, updatesShape, [=](const Scatter& self, const Run& run) {
        const Integer* const indices = run.in<Integer>(self.indices);
        std::int64_t firstUpdate = 0;
        for (std::int64_t i = 0; i < outer; ++i)
            for (std::int64_t j = 0; j < indexCount; ++j, firstUpdate += inner)
                if (const auto position = positionOf(indices[j], size))
                    self.change(run, (i * size + *position) * inner, firstUpdate, inner);
    });
}

/// Changes single elements along an axis. Each update has its own index.
Kernel scatterAlongAxis(Call& call) {
    const Scatter scatter(call);
    const AlongAxis sizes = alongAxis(call, scatter.data.type.shape, scatter.indices.type.shape);
    return scatter.kernel(call, scatter.indices.type.shape, [=](const Scatter& self, const Run& run) {
        const auto [outer, size, indicesSize, inner] = sizes;
        std::int64_t update = 0;
        for (std::int64_t i = 0; i < outer; ++i)
            for (std::int64_t j = 0; j < indicesSize; ++j)
                for (std::int64_t k = 0; k < inner; ++k, ++update)
                    if (const auto position = positionOf(run.in<Integer>(self.indices)[update], size))
                        self.change(run, (i * size + *position) * inner + k, update, /*count*/ 1);
    });
}

/// Changes the elements or slices at certain `Positions`, such as row 2 and column 5.
Kernel scatterNd(Call& call) {
    const Scatter scatter(call);
    const Shape& shape = scatter.data.type.shape;
    const Shape& indicesShape = scatter.indices.type.shape;
    const Positions targets = positions(call, shape, indicesShape, /*batchRank*/ 0);
    const Shape updatesShape = joined({partOf(indicesShape, 0, indicesShape.size() - 1),
                                       partOf(shape, targets.sizes.size(), shape.size())});
    return scatter.kernel(call, updatesShape, [=](const Scatter& self, const Run& run) {
        const Integer* index = run.in<Integer>(self.indices);
        for (std::int64_t i = 0; i < targets.count; ++i) {
            std::int64_t target = 0;
            bool isInside = true;
            for (const std::int64_t size : targets.sizes) {
                const auto position = positionOf(*index++, size);
                isInside = isInside && position;
                target = isInside ? target * size + *position : 0;
            }
            const std::int64_t first = target * targets.sliceSize, firstUpdate = i * targets.sliceSize;
            if (isInside) self.change(run, first, firstUpdate, targets.sliceSize);
        }
    });
}

} // namespace

void addIndexing(KernelTable& table) {
    table["gather"] = gather;
    table["gather_along_axis"] = gatherAlongAxis;
    table["gather_nd"] = gatherNd;
    table["scatter"] = scatterSlices;
    table["scatter_along_axis"] = scatterAlongAxis;
    table["scatter_nd"] = scatterNd;
}

} // namespace platform::network
