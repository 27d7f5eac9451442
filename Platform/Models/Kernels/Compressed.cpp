#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/RealFunctions.h"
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

/// How integers stand for floating-point numbers: number = (integer - zero point) · scale. There is one scale
/// and zero point for the whole tensor, or one for each index along an axis.
struct Scales {
    std::int64_t count;         ///< number of scales
    std::int64_t segmentLength; ///< adjacent elements that share a scale
    std::vector<float> scales, zeroPoints;

    Scales(Call& call, const Shape& shape) : scales(reals(call.value("scale"))) {
        count = static_cast<std::int64_t>(scales.size());
        zeroPoints = call.has("zero_point") ? reals(call.value("zero_point")) : std::vector<float>{0};
        segmentLength = product(shape);
        if (count != 1) {
            const std::size_t axis = call.axis(shape.size());
            if (shape[axis] != count) call.refuse("its scale has the wrong size");
            segmentLength = product(shape, axis + 1);
        }
        if (zeroPoints.size() == 1) zeroPoints.resize(scales.size(), zeroPoints[0]);
        if (zeroPoints.size() != scales.size() || scales.empty())
            call.refuse("its zero point and its scale differ in size");
    }
};

LAVENA_VECTORIZED void dequantizeSegment(const Integer* from, float* to, std::int64_t count, float scale,
                                         float zero) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = (static_cast<float>(from[i]) - zero) * scale;
}

LAVENA_VECTORIZED void quantizeSegment(const float* from, Integer* to, std::int64_t count, float scale,
                                       float zero, float lowest, float highest) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) {
        const float rounded = std::nearbyint(from[i] / scale) + zero;
        to[i] = static_cast<Integer>(bounded(rounded, lowest, highest));
    }
}

/// Calls visit(first element, count, scale, zero point) for each segment of elements that share a scale.
/// `size` is the number of elements in the tensor.
template<typename Visit>
void forEachSegment(const Scales& scales, std::int64_t size, const Visit& visit) {
    if (size == 0) return;
    const std::int64_t length = scales.segmentLength;
    parallelFor(size / length, Cost{length}, [&](std::int64_t first, std::int64_t last) {
        for (std::int64_t segment = first; segment < last; ++segment) {
            // The scales start again after `scales.count` segments, for the next index of an outer dimension.
            const auto index = static_cast<std::size_t>(segment % scales.count);
            visit(segment * length, length, scales.scales[index], scales.zeroPoints[index]);
        }
    });
}

Kernel dequantize(Call& call) {
    const Operand x = call.input("input");
    if (x.type.kind != Kind::integer) call.refuse("its input must hold integers");
    const std::int64_t size = x.type.count();
    Kernel kernel;
    kernel.results = {{Kind::real, x.type.shape}};
    kernel.run = [=, scales = Scales(call, x.type.shape)](const Run& run) {
        forEachSegment(scales, size, [&](std::int64_t first, std::int64_t count, float scale, float zero) {
            dequantizeSegment(run.in<Integer>(x) + first, run.out<float>() + first, count, scale, zero);
        });
    };
    return kernel;
}

Kernel quantize(Call& call) {
    const Operand x = realInput(call, "input");
    const std::string type = call.text("output_dtype");
    if (type != "int8" && type != "uint8") call.refuse("its output type can't be \"" + type + '"');
    const float lowest = type == "int8" ? -128 : 0, highest = type == "int8" ? 127 : 255;
    const std::int64_t size = x.type.count();
    Kernel kernel;
    kernel.results = {{Kind::integer, x.type.shape}};
    kernel.run = [=, scales = Scales(call, x.type.shape)](const Run& run) {
        forEachSegment(scales, size, [&](std::int64_t first, std::int64_t count, float scale, float zero) {
            quantizeSegment(run.in<float>(x) + first, run.out<Integer>() + first, count, scale, zero, lowest,
                            highest);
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
              std::copy_n(tensor.elements() + first, count, static_cast<AnyElement*>(to));
          }) {}

    Elements(Call& call, std::string_view argument) : type(call.typeOf(argument)) {
        const auto constant = call.constant(argument);
        if (constant && constant->data)
            read = [data = constant->data->get(),
                    elementType = constant->element](std::int64_t first, std::int64_t count, void* to) {
                readElements(data.get(), elementType, first, count, to);
            };
        else
            *this = Elements(call.value(argument));
    }

    /// Reads a constant that is packed as a list of bytes, in which each element takes `bits` bits.
    Elements(Call& call, std::string_view argument, int bits, Shape shape)
        : type{Kind::integer, std::move(shape)} {
        const auto constant = call.constant(argument);
        if (!constant || !constant->data ||
            constant->byteCount < static_cast<std::size_t>(type.count() * bits + 7) / 8)
            call.refuse(std::string(argument) + " has too few elements");
        read = [data = constant->data->get(), bits](std::int64_t first, std::int64_t count, void* to) {
            readBits(data.get(), bits, /*isSigned*/ false, first, count, static_cast<Integer*>(to));
        };
    }

    Tensor all() const {
        Tensor tensor(type);
        read(0, type.count(), tensor.memory.get());
        return tensor;
    }
};

/// Returns the argument "shape". Only constants that are packed as a list of bytes have it.
Shape packedShape(Call& call) {
    Shape shape = call.integers("shape");
    (void)checkedProduct(shape); // throws if it is too large
    return shape;
}

/// Divides a tensor into blocks of equal size, each of which has its own scale or look-up table. For example,
/// 2 × 1 blocks divide 8 × 8 elements into two blocks of 4 × 8.
class Blocks {
public:
    /// `counts` holds the number of blocks in each dimension of the tensor. Further numbers are ignored.
    Blocks(const Call& call, const Shape& shape, const Shape& counts) {
        if (counts.size() < shape.size()) call.refuse("its data can't be divided into these blocks");
        std::int64_t blockStep = 1;
        for (std::size_t i = shape.size(); i-- > 0; blockStep *= counts[i]) {
            if (counts[i] < 1 || shape[i] % counts[i] != 0)
                call.refuse("its data can't be divided into these blocks");
            const std::int64_t blockSize = shape[i] / counts[i];
            // An inner dimension that isn't divided is merged with this one.
            if (!dimensions_.empty() && dimensions_.back().size == dimensions_.back().blockSize) {
                const std::int64_t inner = dimensions_.back().size;
                dimensions_.back() = {inner * shape[i], inner * blockSize, blockStep};
            } else {
                dimensions_.push_back({shape[i], blockSize, blockStep});
            }
        }
        if (dimensions_.empty()) dimensions_.push_back({1, 1, blockStep});
    }

    /// Splits a range of elements into segments that belong to one block. Calls visit(first element, count,
    /// block) for each segment. Blocks are numbered in row-major order.
    template<typename Visit>
    void forEachSegment(std::int64_t first, std::int64_t count, const Visit& visit) const {
        const Dimension& innermost = dimensions_[0];
        for (const std::int64_t end = first + count; first < end;) {
            const std::int64_t indexInBlock = first % innermost.size % innermost.blockSize;
            const std::int64_t segmentLength = std::min(innermost.blockSize - indexInBlock, end - first);
            // The index in each dimension tells the block.
            std::int64_t block = 0, rest = first;
            for (const Dimension& dimension : dimensions_) {
                const std::int64_t index = rest % dimension.size;
                block += index / dimension.blockSize * dimension.blockStep;
                rest /= dimension.size;
            }
            visit(first, segmentLength, static_cast<std::size_t>(block));
            first += segmentLength;
        }
    }

private:
    struct Dimension {
        std::int64_t size;      ///< number of elements
        std::int64_t blockSize; ///< how many of them belong to one block
        std::int64_t blockStep; ///< from the index of a block to that of its neighbour
    };
    std::vector<Dimension> dimensions_; ///< innermost first
};

/// Returns the kernel of a constant that is computed piece by piece.
Kernel piecewise(Shape shape, Kernel::ComputePiece computePiece) {
    return Kernel{.results = {{Kind::real, std::move(shape)}}, .pieces = std::move(computePiece)};
}

/// Returns the kernel of a constant that is converted from integers. Calls convert(integers, count, block,
/// to) for each segment of elements in one block.
template<typename Convert>
Kernel converted(Shape shape, const Elements& elements, const Blocks& blocks, const Convert& convert) {
    return piecewise(std::move(shape), [=](std::int64_t start, std::int64_t length, float* to) {
        Integer buffer[1024];
        constexpr auto bufferSize = static_cast<std::int64_t>(std::size(buffer));
        for (const std::int64_t end = start + length; start < end; start += bufferSize) {
            const std::int64_t buffered = std::min(bufferSize, end - start);
            elements.read(start, buffered, buffer);
            blocks.forEachSegment(start, buffered,
                                  [&](std::int64_t first, std::int64_t count, std::size_t block) {
                                      convert(buffer + (first - start), count, block, to);
                                      to += count;
                                  });
        }
    });
}

/// Computes (data - offset) · scale. Each block has its own scale and offset. `blockCounts` holds the number
/// of blocks in each dimension.
Kernel shiftedAndScaled(const Call& call, const Elements& data, const Shape& blockCounts,
                        const std::vector<float>& scales, const std::vector<float>& offsets) {
    const Blocks blocks(call, data.type.shape, blockCounts);
    if (data.type.kind == Kind::integer)
        return converted(data.type.shape, data, blocks,
                         [=](const Integer* integers, std::int64_t count, std::size_t block, float* to) {
                             dequantizeSegment(integers, to, count, scales[block], offsets[block]);
                         });
    return piecewise(data.type.shape, [=](std::int64_t start, std::int64_t length, float* to) {
        data.read(start, length, to);
        blocks.forEachSegment(start, length, [&](std::int64_t, std::int64_t count, std::size_t block) {
            for (std::int64_t i = 0; i < count; ++i) to[i] = (to[i] - offsets[block]) * scales[block];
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
        if (offset.type.shape != scale.type.shape) call.refuse("its offset and its scale differ in shape");
        offsets = reals(offset);
    }
    return shiftedAndScaled(call, data, scale.type.shape, reals(scale), offsets);
}

/// Unpacks weights that are stored as integers, see `Scales`.
Kernel affineDequantize(Call& call) {
    const Elements data(call, "quantized_data");
    if (data.type.kind != Kind::integer) call.refuse("its input must hold integers");
    const Scales scales(call, data.type.shape);
    Shape blockCounts(data.type.shape.size(), 1);
    if (scales.count != 1) blockCounts[call.axis(blockCounts.size())] = scales.count;
    return shiftedAndScaled(call, data, blockCounts, scales.scales, scales.zeroPoints);
}

/// Look-up tables, in which indices select entries. There is one table for each block of indices, or a single
/// one. The entries are numbers or short vectors.
struct Tables {
    Tensor tensor;
    Shape blockCounts; ///< the number of blocks in each dimension of the indices
    std::int64_t entries, entryLength;

    /// The last two dimensions of `shape` are the number of entries and their length.
    Tables(const Call& call, Tensor tableTensor, const Shape& shape) : tensor(std::move(tableTensor)) {
        if (shape.size() < 2) call.refuse("its table has too few dimensions");
        blockCounts.assign(shape.begin(), shape.end() - 2);
        entries = shape[blockCounts.size()];
        entryLength = shape.back();
        if (entries < 1 || entries > 256 || entryLength < 1 ||
            !std::has_single_bit(static_cast<std::uint64_t>(entries)))
            call.refuse("its table has an invalid size");
    }
};

/// Replaces each index by an entry of the table for its block. Entries that are vectors make the result
/// longer than the indices, along the axis "vector_axis".
Kernel lookedUp(Call& call, const Tables& tables, const Elements& indices) {
    Shape shape = indices.type.shape;
    if (indices.type.kind != Kind::integer || tables.blockCounts.size() != shape.size())
        call.refuse("its table doesn't match its indices");
    const std::int64_t length = tables.entryLength;
    const Blocks blocks(call, shape, tables.blockCounts);
    const auto tableSize = static_cast<std::size_t>(tables.entries * length);
    const auto entryOf = [last = tables.entries - 1](Integer index) {
        return std::clamp<std::int64_t>(index, 0, last);
    };
    if (length == 1 && tables.tensor.type.kind == Kind::real)
        return converted(std::move(shape), indices, blocks,
                         [=, tensor = tables.tensor](const Integer* from, std::int64_t count,
                                                     std::size_t block, float* to) {
                             const float* const table = tensor.reals() + block * tableSize;
                             for (std::int64_t i = 0; i < count; ++i) to[i] = table[entryOf(from[i])];
                         });

    std::int64_t inner = 1; // the product of the sizes after "vector_axis"
    if (length > 1) {
        const std::size_t axis = call.axis(shape.size(), "vector_axis");
        inner = product(shape, axis + 1);
        shape[axis] = checkedProduct({shape[axis], length});
    }
    const Tensor allIndices = indices.all();
    Tensor result({tables.tensor.type.kind, std::move(shape)});
    const auto lookUpSegment = [&](std::int64_t first, std::int64_t count, std::size_t block) {
        const AnyElement* const table = tables.tensor.elements() + block * tableSize;
        for (std::int64_t i = first; i < first + count; ++i) {
            const AnyElement* const entry = table + entryOf(allIndices.integers()[i]) * length;
            // The indices form rows of `inner` elements. Each row becomes `length` rows of the result: one
            // for each element of the entries.
            const std::int64_t row = i / inner, column = i % inner;
            AnyElement* const to = result.elements() + row * length * inner + column;
            for (std::int64_t j = 0; j < length; ++j) to[j * inner] = entry[j];
        }
    };
    blocks.forEachSegment(0, allIndices.type.count(), lookUpSegment);
    return Kernel{.computedResults = {std::move(result)}};
}

Kernel lutToDense(Call& call) {
    const Tensor table = call.value("lut"); // "lut" stands for look-up table
    // If the argument "shape" is present, the indices are packed, and a single table of numbers applies to
    // all of them. So they form a single block.
    const bool isPacked = call.has("shape");
    Shape tableShape = table.type.shape;
    if (isPacked) {
        tableShape.assign(packedShape(call).size(), /*blockCount*/ 1); // in each dimension of the indices
        tableShape.insert(tableShape.end(), {/*entries*/ table.type.count(), /*entryLength*/ 1});
    }
    const Tables tables(call, table, tableShape);
    if (!isPacked) return lookedUp(call, tables, Elements(call, "indices"));
    const int indexBits = std::countr_zero(static_cast<std::uint64_t>(tables.entries)); // a power of two
    return lookedUp(call, tables, Elements(call, "indices", indexBits, packedShape(call)));
}

/// Returns the complete result of a kernel without operands.
Tensor resultOf(const Kernel& kernel) {
    return kernel.pieces ? assembled(kernel.results[0].shape, kernel.pieces) : kernel.computedResults[0];
}

// Sparse constants store only the elements for which a mask is set.

std::int64_t countSet(const Integer* mask, std::int64_t count) {
    return count - std::count(mask, mask + count, 0);
}

/// Returns the tensor with all elements. Those that aren't stored are 0.
Tensor toDense(const Call& call, const Tensor& mask, const Tensor& stored) {
    const std::int64_t count = mask.type.count(), storedCount = stored.type.count();
    Tensor result({stored.type.kind, mask.type.shape});
    std::int64_t next = 0;
    for (std::int64_t i = 0; i < count; ++i) {
        const bool isStored = mask.elements()[i] != 0;
        if (isStored && next == storedCount) call.refuse("it has fewer elements than its mask selects");
        result.elements()[i] = isStored ? stored.elements()[next++] : 0;
    }
    return result;
}

/// The reverse of `toDense`: returns the mask and the elements for which it is set.
Kernel toSparse(Tensor mask, const Tensor& dense) {
    const std::int64_t count = mask.type.count();
    Tensor stored({dense.type.kind, {countSet(mask.elements(), count)}});
    AnyElement* to = stored.elements();
    for (std::int64_t i = 0; i < count; ++i)
        if (mask.elements()[i] != 0) *to++ = dense.elements()[i];
    return Kernel{.computedResults = {std::move(mask), std::move(stored)}};
}

Kernel sparseToDense(Call& call) {
    const bool isPacked = call.has("shape"); // see `packedShape`
    const Elements mask =
        isPacked ? Elements(call, "mask", /*bits*/ 1, packedShape(call)) : Elements(call, "mask");
    const Elements stored(call, "nonzero_data");
    // Only floating-point numbers can be computed piece by piece, so integers are unpacked as a whole.
    if (stored.type.kind == Kind::integer)
        return Kernel{.computedResults = {toDense(call, mask.all(), stored.all())}};
    // A piece may start anywhere, so its first stored element must be found quickly. For each block of 256
    // elements, `storedBefore` tells how many elements are stored in all earlier blocks.
    constexpr std::int64_t blockSize = 256;
    const std::int64_t count = mask.type.count(), blocks = (count + blockSize - 1) / blockSize;
    std::vector<std::int64_t> storedBefore(static_cast<std::size_t>(blocks) + 1, 0);
    parallelFor(blocks, Cost{4 * blockSize}, [&](std::int64_t first, std::int64_t last) {
        Integer isStored[blockSize];
        for (std::int64_t block = first; block < last; ++block) {
            const std::int64_t start = block * blockSize, length = std::min(blockSize, count - start);
            mask.read(start, length, isStored);
            storedBefore[static_cast<std::size_t>(block) + 1] = countSet(isStored, length);
        }
    });
    std::partial_sum(storedBefore.begin(), storedBefore.end(), storedBefore.begin());
    if (storedBefore.back() > stored.type.count()) call.refuse("it has fewer elements than its mask selects");
    return piecewise(mask.type.shape, [=](std::int64_t first, std::int64_t length, float* to) {
        Integer isStored[blockSize];
        float elements[blockSize]; // those that are stored for a block
        for (const std::int64_t end = first + length; first < end;) {
            const std::int64_t block = first / blockSize, start = block * blockSize;
            const std::int64_t stop = std::min(start + blockSize, end);
            mask.read(start, stop - start, isStored);
            const std::int64_t firstStored = storedBefore[static_cast<std::size_t>(block)];
            const std::int64_t storedCount = storedBefore[static_cast<std::size_t>(block) + 1] - firstStored;
            stored.read(firstStored, storedCount, elements);
            // Skips the stored elements that come before the piece.
            const std::int64_t indexInBlock = first - start;
            const float* next = elements + countSet(isStored, indexInBlock);
            for (std::int64_t i = indexInBlock; i < stop - start; ++i) *to++ = isStored[i] != 0 ? *next++ : 0;
            first = stop;
        }
    });
}

Kernel lutToSparse(Call& call) {
    const Tensor lut = call.value("lut"), mask = call.value("indices_mask");
    const Tables tables(call, lut, lut.type.shape);
    const Tensor indices = toDense(call, mask, call.value("indices_nonzero_data"));
    const Tensor dense = resultOf(lookedUp(call, tables, Elements(indices)));
    // If the entries of the table are vectors, each element of the mask stands for several elements. So the
    // mask is expanded like the indices: its elements, 0 or 1, select a vector of zeros or a vector of ones.
    const std::int64_t length = tables.entryLength;
    if (length == 1) return toSparse(mask, dense);
    Shape maskTableShape(mask.type.shape.size(), 1);
    maskTableShape.insert(maskTableShape.end(), {2, length});
    const Tensor maskTable({Kind::integer, maskTableShape});
    std::fill_n(maskTable.integers(), length, 0);
    std::fill_n(maskTable.integers() + length, length, 1);
    const Kernel expandedMask = lookedUp(call, Tables(call, maskTable, maskTableShape), Elements(mask));
    return toSparse(resultOf(expandedMask), dense);
}

Kernel sparseShiftScale(Call& call) {
    const Tensor mask = call.value("data_mask");
    const Tensor dense = toDense(call, mask, call.value("nonzero_data"));
    return toSparse(mask, resultOf(blockwiseShiftScale(call, Elements(dense))));
}

/// Does nothing, because kernels hold floating-point numbers of any precision as `float`.
Kernel constantCast(Call& call) {
    const Operand x = call.input("source_val");
    if (x.type.kind != Kind::real || !call.text("output_dtype").starts_with("fp"))
        call.refuse("it only converts between floating-point types");
    return Kernel{.results = {x.type}, .views = {{.input = x}}};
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
