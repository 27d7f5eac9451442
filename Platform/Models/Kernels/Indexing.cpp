#include "Platform/Models/Float16.h"
#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>
#include <cstring>

namespace platform::network {
namespace {

using Element = std::int32_t;

Operand indexes(Call& call) {
    Operand indices = call.input("indices");
    if (indices.type.kind != Kind::integer) call.refuse("the indexes must be integers");
    return indices;
}

/// Converts an index to a valid position. A negative index counts from the end. An index out of range becomes
/// the nearest position, because models compute such indices for positions that they mask out afterwards.
std::int64_t clampedIndex(Element index, std::int64_t size) {
    return std::clamp<std::int64_t>(index < 0 ? index + size : index, 0, size - 1);
}

/// Returns the number of leading dimensions that two tensors share as batches. Each batch has its own
/// indices.
std::size_t batchDimensions(Call& call, const Shape& x, const Shape& indices, std::size_t limit) {
    const std::int64_t given = call.integer("batch_dims", 0);
    if (given < 0 || static_cast<std::size_t>(given) > std::min({x.size(), indices.size(), limit}) ||
        !std::equal(x.begin(), x.begin() + given, indices.begin()))
        call.refuse("its batches don't fit each other");
    return static_cast<std::size_t>(given);
}

/// Joins a range of dimensions of `a` and one of `b` to a shape. The ranges don't include `aLast` and
/// `bLast`.
Shape joined(const Shape& a, std::size_t aFirst, std::size_t aLast, const Shape& b, std::size_t bFirst,
             std::size_t bLast) {
    Shape shape(a.begin() + static_cast<std::ptrdiff_t>(aFirst),
                a.begin() + static_cast<std::ptrdiff_t>(aLast));
    shape.insert(shape.end(), b.begin() + static_cast<std::ptrdiff_t>(bFirst),
                 b.begin() + static_cast<std::ptrdiff_t>(bLast));
    return shape;
}

void copyElements(const Element* from, Element* to, std::int64_t count) {
    if (count == 1)
        *to = *from;
    else
        std::memcpy(to, from, static_cast<std::size_t>(count) * sizeof *to);
}

/// Takes slices of a tensor, one for each index along an axis. With axis 0, these are rows of a table.
Kernel gather(Call& call) {
    const Operand indices = indexes(call);
    // `x` may be an embedding table, which is large and of which only a few rows are read. So weights in half
    // precision or in 8 bits aren't converted as a whole.
    const auto half = call.halfPrecision("x");
    const auto eightBits = call.eightBits("x");
    const Operand x = half || eightBits ? Operand{0, call.typeOf("x")} : call.input("x");
    const Shape& shape = x.type.shape;
    if (shape.empty()) call.refuse("there is nothing to take from");
    const std::size_t axis = call.has("axis") ? call.axis(shape.size()) : 0;
    const std::size_t batch = batchDimensions(call, shape, indices.type.shape, axis);
    const std::int64_t batches = product(shape, 0, batch), outer = product(shape, batch, axis);
    const std::int64_t size = shape[axis], inner = product(shape, axis + 1, shape.size());
    const std::int64_t count = product(indices.type.shape, batch, indices.type.shape.size());
    Shape result = joined(shape, 0, axis, indices.type.shape, batch, indices.type.shape.size());
    result.insert(result.end(), shape.begin() + static_cast<std::ptrdiff_t>(axis) + 1, shape.end());
    Kernel kernel;
    kernel.results = {{x.type.kind, std::move(result)}};
    if (size == 0 && kernel.results[0].count() > 0) call.refuse("there is nothing to take from");
    kernel.run = [=](const Run& run) {
        const Element* const from = half || eightBits ? nullptr : run.in<Element>(x);
        const auto* const halves = half.get();
        const Element* const index = run.in<Element>(indices);
        Element* const to = run.out<Element>();
        parallelFor(batches * outer * count, inner, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t i = first; i < last; ++i) {
                const std::int64_t block = i / count;
                const std::int64_t place = clampedIndex(index[block / outer * count + i % count], size);
                const std::int64_t start = (block * size + place) * inner;
                if (eightBits)
                    eightBits->read(start, inner, run.out<float>() + i * inner);
                else if (halves)
                    convert(halves + start, run.out<float>() + i * inner, static_cast<std::size_t>(inner));
                else
                    copyElements(from + start, to + i * inner, inner);
            }
        });
    };
    return kernel;
}

/// The sizes of a tensor and its indices, which differ only along one axis: `size` is that of the tensor,
/// `count` that of the indices. `outer` and `inner` are the numbers of elements before and after the axis.
struct AlongAxis {
    std::int64_t outer, size, count, inner;
};

AlongAxis alongAxis(Call& call, const Shape& shape, const Shape& indices) {
    const std::size_t axis = call.has("axis") ? call.axis(shape.size()) : 0;
    Shape expected = indices;
    if (indices.size() != shape.size() || shape.empty()) call.refuse("the indexes don't fit the tensor");
    expected[axis] = shape[axis];
    if (expected != shape || (shape[axis] == 0 && indices[axis] != 0))
        call.refuse("the indexes don't fit the tensor");
    return {product(shape, 0, axis), shape[axis], indices[axis], product(shape, axis + 1, shape.size())};
}

/// Takes single elements along an axis. Each element of the result has its own index.
Kernel gatherAlongAxis(Call& call) {
    const Operand x = call.input("x"), indices = indexes(call);
    const auto [outer, size, count, inner] = alongAxis(call, x.type.shape, indices.type.shape);
    Kernel kernel;
    kernel.results = {{x.type.kind, indices.type.shape}};
    kernel.run = [=](const Run& run) {
        const Element* index = run.in<Element>(indices);
        Element* to = run.out<Element>();
        for (std::int64_t i = 0; i < outer; ++i) {
            const Element* const from = run.in<Element>(x) + i * size * inner;
            for (std::int64_t j = 0; j < count; ++j)
                for (std::int64_t k = 0; k < inner; ++k)
                    *to++ = from[clampedIndex(*index++, size) * inner + k];
        }
    };
    return kernel;
}

/// Indices in groups, one group for each position in a tensor. The indices [2, 5], for example, refer to row
/// 2 and column 5.
struct Positions {
    Shape sizes;        ///< the dimensions that the indices refer to
    std::int64_t count; ///< number of positions in each batch
    std::int64_t inner; ///< elements at each position
};

Positions positions(Call& call, const Shape& shape, const Shape& indices, std::size_t batch) {
    const std::int64_t depth = indices.empty() ? -1 : indices.back();
    if (depth < 0 || depth > static_cast<std::int64_t>(shape.size() - batch) || indices.size() <= batch)
        call.refuse("the indexes don't fit the tensor");
    const std::size_t end = batch + static_cast<std::size_t>(depth);
    return {joined(shape, batch, end, {}, 0, 0), product(indices, batch, indices.size() - 1),
            product(shape, end, shape.size())};
}

/// Takes the elements or slices at positions that consist of several indices.
Kernel gatherNd(Call& call) {
    const Operand x = call.input("x"), indices = indexes(call);
    const Shape& shape = x.type.shape;
    const std::size_t batch = batchDimensions(call, shape, indices.type.shape, shape.size());
    const auto [sizes, count, inner] = positions(call, shape, indices.type.shape, batch);
    const std::int64_t batches = product(shape, 0, batch), batchSize = product(shape, batch, shape.size());
    Kernel kernel;
    kernel.results = {{x.type.kind, joined(indices.type.shape, 0, indices.type.shape.size() - 1, shape,
                                           batch + sizes.size(), shape.size())}};
    if (batchSize == 0 && kernel.results[0].count() > 0) call.refuse("there is nothing to take from");
    kernel.run = [=](const Run& run) {
        const Element* index = run.in<Element>(indices);
        Element* to = run.out<Element>();
        for (std::int64_t i = 0; i < batches * count; ++i, to += inner) {
            std::int64_t place = 0;
            for (const std::int64_t size : sizes) place = place * size + clampedIndex(*index++, size);
            copyElements(run.in<Element>(x) + i / count * batchSize + place * inner, to, inner);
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
/// `Wide` is the type for the calculation.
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
          indices(indexes(call)),
          updates(call.input("updates")),
          mode_(modeOf(call)) {
        if (updates.type.kind != data.type.kind) call.refuse("the updates are of another type");
    }

    Operand data, indices, updates;

    /// Changes `count` elements of the result, from index `place` on. `update` is the index of the first
    /// update.
    void change(const Run& run, std::int64_t place, std::int64_t update, std::int64_t count) const {
        if (data.type.kind == Kind::real)
            changeAll<float, float>(mode_, run.out<float>() + place, run.in<float>(updates) + update, count);
        else
            changeAll<Element, std::int64_t>(mode_, run.out<Element>() + place,
                                             run.in<Element>(updates) + update, count);
    }

    /// `body` is called after the data has been copied to the result.
    template<typename Body>
    Kernel kernel(const Call& call, const Shape& updatesShape, Body body) const {
        if (updates.type.shape != updatesShape) call.refuse("the updates don't fit the indexes");
        Kernel kernel;
        kernel.results = {data.type};
        kernel.mayOverwriteInput = updates.type != data.type && indices.type != data.type;
        const auto bytes = static_cast<std::size_t>(data.type.count()) * sizeof(Element);
        kernel.run = [*this, bytes, body](const Run& run) {
            if (run.out<Element>() != run.in<Element>(data))
                std::memcpy(run.out<Element>(), run.in<Element>(data), bytes);
            body(*this, run);
        };
        return kernel;
    }

private:
    Mode mode_;
};

/// Converts an index to a position; negative ones count from the end. Returns false if it is out of range.
bool findPlace(Element index, std::int64_t size, std::int64_t& found) {
    found = index < 0 ? index + size : index;
    return found >= 0 && found < size;
}

/// Changes slices of a tensor, one for each index along an axis.
Kernel scatter(Call& call) {
    const Scatter scatter(call);
    const Shape& shape = scatter.data.type.shape;
    const Shape& indices = scatter.indices.type.shape;
    const std::size_t axis = call.has("axis") ? call.axis(shape.size()) : 0;
    if (shape.empty()) call.refuse("it takes no single number");
    Shape updates = joined(shape, 0, axis, indices, 0, indices.size());
    updates.insert(updates.end(), shape.begin() + static_cast<std::ptrdiff_t>(axis) + 1, shape.end());
    const std::int64_t outer = product(shape, 0, axis), size = shape[axis],
                       count = scatter.indices.type.count();
    const std::int64_t inner = product(shape, axis + 1, shape.size());
    return scatter.kernel(call, updates, [=](const Scatter& self, const Run& run) {
        std::int64_t at = 0;
        for (std::int64_t i = 0; i < outer * count; ++i)
            if (findPlace(run.in<Element>(self.indices)[i % count], size, at))
                self.change(run, (i / count * size + at) * inner, i * inner, inner);
    });
}

/// Changes single elements along an axis. Each update has its own index.
Kernel scatterAlongAxis(Call& call) {
    const Scatter scatter(call);
    const AlongAxis walk = alongAxis(call, scatter.data.type.shape, scatter.indices.type.shape);
    return scatter.kernel(call, scatter.indices.type.shape, [=](const Scatter& self, const Run& run) {
        const auto [outer, size, count, inner] = walk;
        std::int64_t at = 0, update = 0;
        for (std::int64_t i = 0; i < outer * count; ++i)
            for (std::int64_t k = 0; k < inner; ++k, ++update)
                if (findPlace(run.in<Element>(self.indices)[update], size, at))
                    self.change(run, (i / count * size + at) * inner + k, update, 1);
    });
}

/// Changes the elements or slices at positions that consist of several indices.
Kernel scatterNd(Call& call) {
    const Scatter scatter(call);
    const Shape& shape = scatter.data.type.shape;
    const Shape& indices = scatter.indices.type.shape;
    const Positions found = positions(call, shape, indices, 0);
    const Shape updates = joined(indices, 0, indices.size() - 1, shape, found.sizes.size(), shape.size());
    return scatter.kernel(call, updates, [=](const Scatter& self, const Run& run) {
        const Element* index = run.in<Element>(self.indices);
        for (std::int64_t i = 0; i < found.count; ++i) {
            std::int64_t offset = 0, at = 0;
            bool isInside = true;
            for (const std::int64_t size : found.sizes) {
                isInside = findPlace(*index++, size, at) && isInside;
                offset = isInside ? offset * size + at : 0;
            }
            if (isInside) self.change(run, offset * found.inner, i * found.inner, found.inner);
        }
    });
}

} // namespace

void addIndexing(KernelTable& table) {
    table["gather"] = gather;
    table["gather_along_axis"] = gatherAlongAxis;
    table["gather_nd"] = gatherNd;
    table["scatter"] = scatter;
    table["scatter_along_axis"] = scatterAlongAxis;
    table["scatter_nd"] = scatterNd;
}

} // namespace platform::network
