#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>
#include <bit>
#include <cmath>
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

// One scale and zero point for a whole tensor, or one for each place along an axis.

struct Scales {
    std::int64_t inner, count; ///< elements that share a scale, scales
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

/// Calls run(first element, count, scale, zero point) for everything that shares a scale.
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

Kernel dequantize(Call& call, std::string_view argument) {
    const Operand x = call.input(argument);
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

// Constants that are packed as a list of bytes name their shape beside it.

Shape packedShape(Call& call) {
    Shape shape = call.integers("shape");
    TensorType{Kind::integer, shape}.count();
    return shape;
}

/// So many elements of a few bits each, the lowest bits first.
Tensor unpacked(Call& call, std::string_view argument, int bits, Shape shape) {
    const Constant& packed = call.stored(argument);
    Tensor result({Kind::integer, std::move(shape)});
    const std::int64_t count = result.type.count();
    if (packed.byteCount < static_cast<std::size_t>(count * bits + 7) / 8)
        call.refuse(std::string(argument) + " doesn't fill the shape");
    const auto held = packed.data->get();
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(held.get());
    for (std::int64_t i = 0; i < count; ++i) {
        const std::int64_t at = i * bits, byte = at / 8, shift = at % 8;
        const std::uint32_t low = bytes[byte];
        const std::uint32_t high = shift + bits > 8 ? bytes[byte + 1] : 0u;
        result.integers()[i] = static_cast<Integer>((low | high << 8) >> shift & ((1u << bits) - 1));
    }
    return result;
}

/// A tensor of settings for another: each of its elements serves a block of the other's.
struct Blocks {
    Shape shape, sizes, steps;

    /// `settings` may have further dimensions behind; `inner` is their number of elements.
    Blocks(const Call& call, const Shape& elements, const Shape& settings, std::int64_t inner)
        : shape(elements) {
        if (settings.size() < shape.size()) call.refuse("its settings don't fit the data");
        steps.resize(shape.size());
        for (std::size_t i = shape.size(); i-- > 0; inner *= settings[i]) steps[i] = inner;
        for (std::size_t i = 0; i < shape.size(); ++i) {
            if (settings[i] < 1 || shape[i] % settings[i] != 0)
                call.refuse("its settings don't fit the data");
            sizes.push_back(std::max<std::int64_t>(shape[i] / settings[i], 1));
        }
    }

    /// Calls visit(first element, count, place of their setting) until all elements are covered.
    template<typename Visit>
    void forEach(const Visit& visit) const {
        const std::int64_t width = shape.empty() ? 1 : shape.back(), run = shape.empty() ? 1 : sizes.back();
        const std::int64_t total = product(shape, 0, shape.size());
        if (total == 0) return;
        parallelFor(total / width, width, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t line = first; line < last; ++line) {
                std::int64_t setting = 0, rest = line;
                for (std::size_t i = shape.size(); i-- > 1; rest /= shape[i - 1])
                    setting += rest % shape[i - 1] / sizes[i - 1] * steps[i - 1];
                for (std::int64_t at = 0; at < width; at += run)
                    visit(line * width + at, run, setting + (shape.empty() ? 0 : at / run * steps.back()));
            }
        });
    }
};

Tensor shiftedAndScaled(Call& call, const Tensor& data) {
    const Tensor scale = call.value("scale");
    const std::vector<float> elements = data.type.kind == Kind::real ? reals(data) : std::vector<float>{};
    const std::vector<float> scales = reals(scale);
    std::vector<float> offsets(scales.size(), 0);
    if (call.has("offset")) {
        const Tensor offset = call.value("offset");
        if (offset.type.shape != scale.type.shape) call.refuse("its offset doesn't fit its scale");
        offsets = reals(offset);
    }
    Tensor result({Kind::real, data.type.shape});
    Blocks(call, data.type.shape, scale.type.shape, 1)
        .forEach([&](std::int64_t at, std::int64_t count, std::int64_t setting) {
            const auto place = static_cast<std::size_t>(setting);
            float* const to = result.reals() + at;
            if (data.type.kind == Kind::integer)
                return dequantizeRun(data.integers() + at, to, count, scales[place], offsets[place]);
            for (std::int64_t i = 0; i < count; ++i)
                to[i] = (elements[static_cast<std::size_t>(at + i)] - offsets[place]) * scales[place];
        });
    return result;
}

/// Elements are numbers of entries in a table. Newer models have a table for each block of elements, and
/// entries that are short vectors along one axis: `tables` has the number of entries and their length behind
/// the number of blocks in each dimension.
Tensor lookedUp(Call& call, const Tensor& table, const Shape& tables, const Tensor& indices) {
    Shape shape = indices.type.shape;
    if (indices.type.kind != Kind::integer || tables.size() != shape.size() + 2)
        call.refuse("its table doesn't fit its indexes");
    const std::int64_t entries = tables[tables.size() - 2], length = tables.back();
    const Blocks blocks(call, shape, tables, entries * length);

    std::int64_t inner = 1;
    if (length > 1) {
        const std::size_t axis = call.axis(shape.size(), "vector_axis");
        inner = product(shape, axis + 1, shape.size());
        shape[axis] = TensorType{Kind::real, {shape[axis], length}}.count();
    }
    Tensor result({table.type.kind, std::move(shape)});
    blocks.forEach([&](std::int64_t at, std::int64_t count, std::int64_t setting) {
        const Integer* const entry = table.integers() + setting;
        for (std::int64_t i = at; i < at + count; ++i) {
            const std::int64_t index = std::clamp<std::int64_t>(indices.integers()[i], 0, entries - 1);
            for (std::int64_t j = 0; j < length; ++j)
                result.integers()[(i / inner * length + j) * inner + i % inner] = entry[index * length + j];
        }
    });
    return result;
}

void checkTable(const Call& call, const Shape& tables) {
    if (tables.size() < 2) call.refuse("its table has too few dimensions");
    const std::int64_t entries = tables[tables.size() - 2];
    if (entries < 1 || entries > 256 || tables.back() < 1 ||
        !std::has_single_bit(static_cast<std::uint64_t>(entries)))
        call.refuse("its table has an impossible size");
}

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
    return known(
        lookedUp(call, table, tables,
                 isPacked ? unpacked(call, "indices", bits, packedShape(call)) : call.value("indices")));
}

// Sparse constants have only the elements where a mask is set.

Tensor spread(const Call& call, const Tensor& mask, const Tensor& elements) {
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

/// The opposite, with the mask in front.
Kernel sparse(Tensor mask, const Tensor& dense) {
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
    const Tensor mask = call.has("shape") ? unpacked(call, "mask", 1, packedShape(call)) : call.value("mask");
    return known(spread(call, mask, call.value("nonzero_data")));
}

Kernel lutToSparse(Call& call) {
    const Tensor table = call.value("lut"), mask = call.value("indices_mask");
    const Shape& tables = table.type.shape;
    checkTable(call, tables);
    const Tensor indices = spread(call, mask, call.value("indices_nonzero_data"));
    const Tensor dense = lookedUp(call, table, tables, indices);
    // Where entries are vectors, the mask is stretched like them: each of its elements names one of two.
    const std::int64_t length = tables.back();
    if (length == 1) return sparse(mask, dense);
    Shape both(mask.type.shape.size(), 1);
    both.insert(both.end(), {2, length});
    const Tensor unsetAndSet({Kind::integer, both});
    for (std::int64_t i = 0; i < 2 * length; ++i) unsetAndSet.integers()[i] = i < length ? 0 : 1;
    return sparse(lookedUp(call, unsetAndSet, both, mask), dense);
}

Kernel sparseShiftScale(Call& call) {
    const Tensor mask = call.value("data_mask");
    return sparse(mask, shiftedAndScaled(call, spread(call, mask, call.value("nonzero_data"))));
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
    table["constexpr_affine_dequantize"] = [](Call& call) { return dequantize(call, "quantized_data"); };
    table["constexpr_blockwise_shift_scale"] = [](Call& call) {
        return known(shiftedAndScaled(call, call.value("data")));
    };
    table["constexpr_cast"] = constantCast;
    table["constexpr_lut_to_dense"] = lutToDense;
    table["constexpr_lut_to_sparse"] = lutToSparse;
    table["constexpr_sparse_blockwise_shift_scale"] = sparseShiftScale;
    table["constexpr_sparse_to_dense"] = sparseToDense;
    table["dequantize"] = [](Call& call) { return dequantize(call, "input"); };
    table["quantize"] = quantize;
}

} // namespace platform::network
