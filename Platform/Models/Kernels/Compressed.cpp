#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/StoredElements.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>
#include <utility>
#include <vector>

namespace platform::network {
namespace {

using Integer = std::int32_t;

std::vector<float> reals(const Tensor& tensor) {
    const std::int64_t count = tensor.type.count();
    return tensor.type.kind == Kind::real ? std::vector<float>(tensor.reals(), tensor.reals() + count)
                                          : std::vector<float>(tensor.integers(), tensor.integers() + count);
}

Kernel known(Tensor tensor) {
    Kernel kernel;
    kernel.known = {std::move(tensor)};
    return kernel;
}

// How integers stand for fractions: fraction = (integer - zero point) · scale. There is one scale and zero
// point for the whole tensor, or one for each index along an axis.

struct Scales {
    std::int64_t inner, count; ///< adjacent elements that share a scale, number of scales
    std::vector<float> scales, zeroPoints;

    Scales(Call& call, const Shape& shape) : scales(reals(call.value("scale"))) {
        count = static_cast<std::int64_t>(scales.size());
        zeroPoints = call.has("zero_point") ? reals(call.value("zero_point")) : std::vector<float>{0};
        inner = product(shape, 0, shape.size());
        if (count != 1) {
            const std::size_t axis = call.axis(shape.size());
            if (shape[axis] != count) call.refuse("its scale doesn't fit the axis");
            inner = product(shape, axis + 1, shape.size());
        }
        if (zeroPoints.size() == 1) zeroPoints.resize(scales.size(), zeroPoints[0]);
        if (zeroPoints.size() != scales.size() || scales.empty())
            call.refuse("its zero point doesn't fit its scale");
    }
};

LAVENA_VECTORIZED void dequantizeRun(const Integer* from, float* to, std::int64_t count, float scale,
                                     float zero) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = (static_cast<float>(from[i]) - zero) * scale;
}

LAVENA_VECTORIZED void quantizeRun(const float* from, Integer* to, std::int64_t count, float scale,
                                   float zero, float lowest, float highest) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) {
        const float rounded = std::nearbyint(from[i] / scale) + zero;
        to[i] = static_cast<Integer>(rounded > lowest ? rounded < highest ? rounded : highest : lowest);
    }
}

/// Calls onRun(first element, count, scale, zero point) for each run of elements that share a scale.
template<typename OnRun>
void forEachScale(const Scales& scales, std::int64_t size, const OnRun& onRun) {
    if (size == 0) return;
    parallelFor(size / scales.inner, scales.inner, [&](std::int64_t first, std::int64_t last) {
        for (std::int64_t i = first; i < last; ++i) {
            const auto place = static_cast<std::size_t>(i % scales.count);
            onRun(i * scales.inner, scales.inner, scales.scales[place], scales.zeroPoints[place]);
        }
    });
}

Kernel dequantize(Call& call) {
    const Operand x = call.input("input");
    if (x.type.kind != Kind::integer) call.refuse("it takes integers");
    const std::int64_t size = x.type.count();
    Kernel kernel;
    kernel.results = {{Kind::real, x.type.shape}};
    kernel.run = [=, scales = Scales(call, x.type.shape)](const Run& run) {
        forEachScale(scales, size, [&](std::int64_t at, std::int64_t count, float scale, float zero) {
            dequantizeRun(run.in<Integer>(x) + at, run.out<float>() + at, count, scale, zero);
        });
    };
    return kernel;
}

Kernel quantize(Call& call) {
    const Operand x = realInput(call, "input");
    const std::string type = call.text("output_dtype");
    if (type != "int8" && type != "uint8") call.refuse("it can't make \"" + type + '"');
    const float lowest = type == "int8" ? -128 : 0, highest = type == "int8" ? 127 : 255;
    const std::int64_t size = x.type.count();
    Kernel kernel;
    kernel.results = {{Kind::integer, x.type.shape}};
    kernel.run = [=, scales = Scales(call, x.type.shape)](const Run& run) {
        forEachScale(scales, size, [&](std::int64_t at, std::int64_t count, float scale, float zero) {
            quantizeRun(run.in<float>(x) + at, run.out<Integer>() + at, count, scale, zero, lowest, highest);
        });
    };
    return kernel;
}

/// The elements of an argument, which are converted a few at a time. So a large constant needn't be unpacked
/// as a whole.
struct Elements {
    TensorType type;
    std::function<void(std::int64_t first, std::int64_t count, void* to)> read;

    explicit Elements(Tensor tensor)
        : type(tensor.type), read([tensor](std::int64_t first, std::int64_t count, void* to) {
              std::copy_n(tensor.integers() + first, count, static_cast<Integer*>(to));
          }) {}

    Elements(Call& call, std::string_view argument) : type(call.typeOf(argument)) {
        const auto constant = call.constant(argument);
        if (constant && constant->data)
            read = [data = constant->data->get(), element = constant->element](std::int64_t first,
                                                                               std::int64_t count, void* to) {
                readElements(data.get(), element, first, count, to);
            };
        else
            *this = Elements(call.value(argument));
    }

    /// Reads a constant that is packed as a list of bytes. Each element takes `bits` bits, and another
    /// argument gives the shape.
    Elements(Call& call, std::string_view argument, int bits, Shape shape)
        : type{Kind::integer, std::move(shape)} {
        const auto constant = call.constant(argument);
        if (!constant || !constant->data ||
            constant->byteCount < static_cast<std::size_t>(type.count() * bits + 7) / 8)
            call.refuse(std::string(argument) + " doesn't fill the shape");
        read = [data = constant->data->get(), bits](std::int64_t first, std::int64_t count, void* to) {
            readBits(data.get(), bits, false, first, count, static_cast<Integer*>(to));
        };
    }

    Tensor all() const {
        Tensor tensor(type);
        read(0, type.count(), tensor.integers());
        return tensor;
    }
};

Shape packedShape(Call& call) {
    Shape shape = call.integers("shape");
    TensorType{Kind::integer, shape}.count();
    return shape;
}

/// Finds the setting, such as a scale, that applies to each element of a tensor. The settings are a smaller
/// tensor, and each applies to a block of elements. For example, 2 × 1 settings divide 8 × 8 elements into
/// two blocks of 4 × 8.
class Blocks {
public:
    /// `elements` and `settings` are the shapes. If a setting is itself a tensor, `settings` has additional
    /// dimensions at the end, and `inner` is the number of elements in them.
    Blocks(const Call& call, const Shape& elements, const Shape& settings, std::int64_t inner) {
        if (settings.size() < elements.size()) call.refuse("its settings don't fit the data");
        for (std::size_t i = elements.size(); i-- > 0; inner *= settings[i]) {
            if (settings[i] < 1 || elements[i] % settings[i] != 0)
                call.refuse("its settings don't fit the data");
            const std::int64_t block = elements[i] / settings[i];
            // Merges inner dimensions that share a single setting.
            if (!dimensions_.empty() && dimensions_.back().size == dimensions_.back().block)
                dimensions_.back() = {dimensions_.back().size * elements[i], dimensions_.back().size * block,
                                      inner};
            else
                dimensions_.push_back({elements[i], block, inner});
        }
        if (dimensions_.empty()) dimensions_.push_back({1, 1, inner});
    }

    /// Splits a range of elements into runs that share a setting. Calls visit(first element, count, index of
    /// the setting) for each run.
    template<typename Visit>
    void forEach(std::int64_t first, std::int64_t count, const Visit& visit) const {
        for (const std::int64_t end = first + count; first < end;) {
            const std::int64_t inBlock =
                dimensions_[0].block - first % dimensions_[0].size % dimensions_[0].block;
            const std::int64_t runLength = std::min(inBlock, end - first);
            // Finds the index of the setting from the position in each dimension.
            std::int64_t setting = 0, rest = first;
            for (const Dimension& dimension : dimensions_) {
                setting += rest % dimension.size / dimension.block * dimension.step;
                rest /= dimension.size;
            }
            visit(first, runLength, setting);
            first += runLength;
        }
    }

private:
    struct Dimension {
        std::int64_t size, block; ///< elements, and how many of them share a setting
        std::int64_t step;        ///< from one setting to the next
    };
    std::vector<Dimension> dimensions_; ///< innermost first
};

Kernel piecewise(Shape shape, Kernel::ComputePiece pieces) {
    Kernel kernel;
    kernel.results = {{Kind::real, std::move(shape)}};
    kernel.pieces = std::move(pieces);
    return kernel;
}

/// Returns the kernel of a constant that is converted from integers. Calls convert(integers, count, index of
/// the setting, to) for each run that shares a setting.
template<typename Convert>
Kernel converted(Shape shape, const Elements& elements, const Blocks& blocks, const Convert& convert) {
    return piecewise(std::move(shape), [=](std::int64_t start, std::int64_t length, float* to) {
        Integer numbers[1024];
        constexpr auto bufferSize = static_cast<std::int64_t>(std::size(numbers));
        for (const std::int64_t end = start + length; start < end; start += bufferSize) {
            const std::int64_t runLength = std::min(bufferSize, end - start);
            elements.read(start, runLength, numbers);
            blocks.forEach(
                start, runLength, [&](std::int64_t first, std::int64_t count, std::int64_t setting) {
                    convert(numbers + (first - start), count, static_cast<std::size_t>(setting), to);
                    to += count;
                });
        }
    });
}

/// Computes (data - offset) · scale. Each scale and offset applies to a block of elements.
Kernel shiftedAndScaled(const Call& call, const Elements& data, const Shape& settings,
                        const std::vector<float>& scales, const std::vector<float>& offsets) {
    const Blocks blocks(call, data.type.shape, settings, 1);
    if (data.type.kind == Kind::integer)
        return converted(data.type.shape, data, blocks,
                         [=](const Integer* numbers, std::int64_t count, std::size_t setting, float* to) {
                             dequantizeRun(numbers, to, count, scales[setting], offsets[setting]);
                         });
    return piecewise(data.type.shape, [=](std::int64_t start, std::int64_t length, float* to) {
        data.read(start, length, to);
        blocks.forEach(start, length, [&](std::int64_t, std::int64_t count, std::int64_t setting) {
            const auto place = static_cast<std::size_t>(setting);
            for (std::int64_t i = 0; i < count; ++i) to[i] = (to[i] - offsets[place]) * scales[place];
            to += count;
        });
    });
}

/// Unpacks weights with a scale for each block of elements, and perhaps an offset.
Kernel blockwiseShiftScale(Call& call, const Elements& data) {
    const Tensor scale = call.value("scale");
    std::vector<float> offsets(static_cast<std::size_t>(scale.type.count()), 0);
    if (call.has("offset")) {
        const Tensor offset = call.value("offset");
        if (offset.type.shape != scale.type.shape) call.refuse("its offset doesn't fit its scale");
        offsets = reals(offset);
    }
    return shiftedAndScaled(call, data, scale.type.shape, reals(scale), offsets);
}

/// Unpacks weights that are stored as integers, see `Scales`.
Kernel affineDequantize(Call& call) {
    const Elements data(call, "quantized_data");
    if (data.type.kind != Kind::integer) call.refuse("it takes integers");
    const Scales scales(call, data.type.shape);
    Shape settings(data.type.shape.size(), 1);
    if (scales.count != 1) settings[call.axis(settings.size())] = scales.count;
    return shiftedAndScaled(call, data, settings, scales.scales, scales.zeroPoints);
}

/// Replaces each index by an entry of a table. There may be a separate table for each block of elements, and
/// entries may be short vectors along one axis. `tables` is the shape of all tables: the number of blocks in
/// each dimension, the number of entries and their length.
Kernel lookedUp(Call& call, const Tensor& table, const Shape& tables, const Elements& indices) {
    Shape shape = indices.type.shape;
    if (indices.type.kind != Kind::integer || tables.size() != shape.size() + 2)
        call.refuse("its table doesn't fit its indexes");
    const std::int64_t entries = tables[tables.size() - 2], length = tables.back();
    const Blocks blocks(call, shape, tables, entries * length);
    const auto entryOf = [entries](Integer index) { return std::clamp<std::int64_t>(index, 0, entries - 1); };
    if (length == 1 && table.type.kind == Kind::real)
        return converted(std::move(shape), indices, blocks,
                         [=](const Integer* numbers, std::int64_t count, std::size_t setting, float* to) {
                             const float* const entry = table.reals() + setting;
                             for (std::int64_t i = 0; i < count; ++i) to[i] = entry[entryOf(numbers[i])];
                         });

    // Entries that are vectors make the tensor longer along one axis.
    std::int64_t inner = 1;
    if (length > 1) {
        const std::size_t axis = call.axis(shape.size(), "vector_axis");
        inner = product(shape, axis + 1, shape.size());
        shape[axis] = TensorType{Kind::real, {shape[axis], length}}.count();
    }
    const Tensor numbers = indices.all();
    Tensor result({table.type.kind, std::move(shape)});
    blocks.forEach(0, numbers.type.count(), [&](std::int64_t at, std::int64_t count, std::int64_t setting) {
        const Integer* const entry = table.integers() + setting;
        for (std::int64_t i = at; i < at + count; ++i)
            for (std::int64_t j = 0; j < length; ++j)
                result.integers()[(i / inner * length + j) * inner + i % inner] =
                    entry[entryOf(numbers.integers()[i]) * length + j];
    });
    return known(std::move(result));
}

void checkTable(const Call& call, const Shape& tables) {
    if (tables.size() < 2) call.refuse("its table has too few dimensions");
    const std::int64_t entries = tables[tables.size() - 2];
    if (entries < 1 || entries > 256 || tables.back() < 1 ||
        !std::has_single_bit(static_cast<std::uint64_t>(entries)))
        call.refuse("its table has an impossible size");
}

/// If the argument "shape" is present, the indices are packed, and a single table applies to all of them.
Kernel lutToDense(Call& call) {
    const Tensor table = call.value("lut");
    Shape tables = table.type.shape;
    const bool isPacked = call.has("shape");
    if (isPacked) {
        tables = packedShape(call);
        std::ranges::fill(tables, 1);
        tables.insert(tables.end(), {table.type.count(), 1});
    }
    checkTable(call, tables);
    const auto bits = std::countr_zero(static_cast<std::uint64_t>(tables[tables.size() - 2]));
    return lookedUp(call, table, tables,
                    isPacked ? Elements(call, "indices", bits, packedShape(call))
                             : Elements(call, "indices"));
}

/// Returns the complete result of a kernel without operands.
Tensor whole(const Kernel& kernel) {
    return kernel.pieces ? assembled(kernel.results[0].shape, kernel.pieces) : kernel.known[0];
}

// Sparse constants store only the elements for which a mask is set.

Tensor toDense(const Call& call, const Tensor& mask, const Tensor& elements) {
    const std::int64_t count = mask.type.count(), given = elements.type.count();
    Tensor result({elements.type.kind, mask.type.shape});
    std::int64_t next = 0;
    for (std::int64_t i = 0; i < count; ++i) {
        const bool isSet = mask.integers()[i] != 0;
        if (isSet && next == given) call.refuse("it has fewer elements than its mask");
        result.integers()[i] = isSet ? elements.integers()[next++] : 0;
    }
    return result;
}

/// The reverse of `toDense`: returns the mask and the elements for which it is set.
Kernel toSparse(Tensor mask, const Tensor& dense) {
    const std::int64_t count = mask.type.count();
    const auto isSet = [&](std::int64_t i) { return mask.integers()[i] != 0; };
    std::int64_t kept = 0;
    for (std::int64_t i = 0; i < count; ++i) kept += isSet(i) ? 1 : 0;
    Tensor elements({dense.type.kind, {kept}});
    Integer* to = elements.integers();
    for (std::int64_t i = 0; i < count; ++i)
        if (isSet(i)) *to++ = dense.integers()[i];
    Kernel kernel;
    kernel.known = {std::move(mask), std::move(elements)};
    return kernel;
}

Kernel sparseToDense(Call& call) {
    const Elements mask = call.has("shape") ? Elements(call, "mask", 1, packedShape(call))
                                            : Elements(call, "mask"),
                   elements(call, "nonzero_data");
    if (mask.type.kind != Kind::integer || elements.type.kind != Kind::real)
        return known(toDense(call, mask.all(), elements.all()));
    // A piece may start anywhere, so its first stored element must be found quickly. `before` holds the
    // number of stored elements before each block of 256.
    constexpr std::int64_t block = 256;
    const std::int64_t count = mask.type.count(), blocks = (count + block - 1) / block;
    std::vector<std::int64_t> before(static_cast<std::size_t>(blocks) + 1, 0);
    parallelFor(blocks, 4 * block, [&](std::int64_t first, std::int64_t last) {
        Integer isSet[block];
        for (std::int64_t i = first; i < last; ++i) {
            const std::int64_t runLength = std::min(block, count - i * block);
            mask.read(i * block, runLength, isSet);
            before[static_cast<std::size_t>(i) + 1] = runLength - std::count(isSet, isSet + runLength, 0);
        }
    });
    std::partial_sum(before.begin(), before.end(), before.begin());
    if (before.back() > elements.type.count()) call.refuse("it has fewer elements than its mask");
    return piecewise(mask.type.shape, [=](std::int64_t first, std::int64_t length, float* to) {
        Integer isSet[block];
        float given[block];
        for (const std::int64_t end = first + length; first < end;) {
            const std::int64_t start = first / block * block,
                               runLength = std::min(start + block, end) - start;
            mask.read(start, runLength, isSet);
            const auto next = before.begin() + first / block;
            elements.read(next[0], next[1] - next[0], given);
            // Skips the stored elements that come before the piece.
            const float* from = given + (first - start - std::count(isSet, isSet + (first - start), 0));
            for (std::int64_t i = first - start; i < runLength; ++i, ++to) {
                *to = 0;
                if (isSet[i] != 0) *to = *from++;
            }
            first = start + runLength;
        }
    });
}

Kernel lutToSparse(Call& call) {
    const Tensor table = call.value("lut"), mask = call.value("indices_mask");
    const Shape& tables = table.type.shape;
    checkTable(call, tables);
    const Tensor indices = toDense(call, mask, call.value("indices_nonzero_data"));
    const Tensor dense = whole(lookedUp(call, table, tables, Elements(indices)));
    // If the entries of the table are vectors, each element of the mask stands for several elements. So the
    // mask is expanded in the same way, with a table of two vectors: one of zeros and one of ones.
    const std::int64_t length = tables.back();
    if (length == 1) return toSparse(mask, dense);
    Shape both(mask.type.shape.size(), 1);
    both.insert(both.end(), {2, length});
    const Tensor unsetAndSet({Kind::integer, both});
    for (std::int64_t i = 0; i < 2 * length; ++i) unsetAndSet.integers()[i] = i < length ? 0 : 1;
    return toSparse(whole(lookedUp(call, unsetAndSet, both, Elements(mask))), dense);
}

Kernel sparseShiftScale(Call& call) {
    const Tensor mask = call.value("data_mask");
    return toSparse(
        mask, whole(blockwiseShiftScale(call, Elements(toDense(call, mask, call.value("nonzero_data"))))));
}

Kernel constantCast(Call& call) {
    const Operand x = call.input("source_val");
    if (x.type.kind != Kind::real || !call.text("output_dtype").starts_with("fp"))
        call.refuse("it only changes the precision of fractions");
    Kernel kernel;
    kernel.results = {x.type};
    kernel.views = {{x, 0}};
    return kernel;
}

} // namespace

void addCompressed(KernelTable& table) {
    table["constexpr_affine_dequantize"] = affineDequantize;
    table["constexpr_blockwise_shift_scale"] = [](Call& call) {
        return blockwiseShiftScale(call, Elements(call, "data"));
    };
    table["constexpr_cast"] = constantCast;
    table["constexpr_lut_to_dense"] = lutToDense;
    table["constexpr_lut_to_sparse"] = lutToSparse;
    table["constexpr_sparse_blockwise_shift_scale"] = sparseShiftScale;
    table["constexpr_sparse_to_dense"] = sparseToDense;
    table["dequantize"] = dequantize;
    table["quantize"] = quantize;
}

} // namespace platform::network
