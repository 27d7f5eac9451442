#include "Platform/Models/Kernels/Attention.h"

#include "Platform/Models/Kernels/Broadcasting.h"
#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/IntegerAttention.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Softmax.h"
#include "Platform/Models/Kernels/Weights.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <optional>

namespace platform::network {
namespace {

/// The queries, keys or values of all heads. They have one row for each position or, if transposed, one
/// column.
struct Positions {
    Operand operand;
    std::int64_t count = 0, width = 0;
    bool isTransposed = false;
    std::vector<std::int64_t> offsets; ///< index of each head's first element

    Positions(const Operand& from, bool transposed) : operand(from), isTransposed(transposed) {
        const Shape& shape = from.type.shape;
        count = shape[shape.size() - (transposed ? 1 : 2)];
        width = shape[shape.size() - (transposed ? 2 : 1)];
    }
    Shape heads() const { return {operand.type.shape.begin(), operand.type.shape.end() - 2}; }

    /// Returns the matrix of a head, which is count × width.
    Matrix rows(const Run& run, std::size_t head) const {
        return matrixOf(run, operand, offsets[head], operand.type.shape.back(), isTransposed);
    }
    Matrix columns(const Run& run, std::size_t head) const {
        Matrix matrix = rows(run, head);
        matrix.isTransposed = !matrix.isTransposed;
        return matrix;
    }
};

/// The mask that is added to the scores. A boolean mask adds 0 or -infinity, which excludes a key.
struct Mask {
    Operand operand;
    std::vector<std::int64_t> offsets; ///< index of each head's first element
    std::int64_t queryStep = 0, keyStep = 0;

    float at(const Run& run, std::size_t head, std::int64_t query, std::int64_t key) const {
        const std::int64_t place = offsets[head] + query * queryStep + key * keyStep;
        if (operand.type.kind == Kind::real) return run.in<float>(operand)[place];
        return run.in<std::int32_t>(operand)[place] ? 0 : -std::numeric_limits<float>::infinity();
    }
};

/// Inserts the newest key and value, see `AttentionLayout::newestTokenIsSeparate`. There must be a single
/// query.
struct NewestPosition {
    Operand elsewhere, here, key, value;

    NewestPosition(Call& call, const Positions& queries, const Positions& keys, const Positions& values)
        : elsewhere(realInput(call, "elsewhere")),
          here(realInput(call, "here")),
          key(realInput(call, "newest_key")),
          value(realInput(call, "newest_value")) {
        if (queries.count != 1 || elsewhere.type.count() != keys.count || here.type.count() != keys.count ||
            key.type.count() * keys.count != keys.operand.type.count() ||
            value.type.count() * values.count != values.operand.type.count())
            call.refuse("its newest place doesn't fit");
    }

    /// Replaces the score at the newest position by the product of the query and the newest key.
    void insertScore(const Run& run, const float* query, const float* newest, std::int64_t width,
                     float* scores, std::int64_t count) const {
        float score = 0;
        for (std::int64_t i = 0; i < width; ++i) score += query[i] * newest[i];
        const float *const others = run.in<float>(elsewhere), *const one = run.in<float>(here);
        for (std::int64_t i = 0; i < count; ++i) scores[i] = scores[i] * others[i] + score * one[i];
    }
    /// Sets the weight at the newest position to 0 and returns the old one, by which the newest value is
    /// multiplied.
    float removeShare(const Run& run, float* weights, std::int64_t count) const {
        const float *const others = run.in<float>(elsewhere), *const one = run.in<float>(here);
        float share = 0;
        for (std::int64_t i = 0; i < count; ++i) {
            share += weights[i] * one[i];
            weights[i] *= others[i];
        }
        return share;
    }
};

} // namespace

Kernel prepareAttention(Call& call, const AttentionLayout& layout) {
    const auto positions = [&](std::string_view name, bool isTransposed) {
        const Operand operand = call.input(name);
        if (operand.type.kind == Kind::integer || operand.type.shape.size() < 2)
            call.refuse("its operands' shapes don't fit");
        return Positions(operand, isTransposed);
    };
    Positions query = positions("query", layout.queryIsTransposed),
              key = positions("key", layout.keyIsTransposed),
              value = positions("value", layout.valueIsTransposed);
    if (query.width != key.width || key.count != value.count) call.refuse("its operands' shapes don't fit");
    // The leading dimensions, such as batches and heads, may be broadcast.
    const Shape heads = broadcastShape(call, broadcastShape(call, query.heads(), key.heads()), value.heads());
    for (Positions* each : {&query, &key, &value})
        each->offsets = blockOffsets(heads, each->heads(), each->count * each->width);

    const bool hasMask = call.has("attn_mask");
    Mask mask;
    if (hasMask) {
        mask.operand = call.input("attn_mask");
        Shape shape = mask.operand.type.shape;
        while (shape.size() < 2) shape.insert(shape.begin(), 1);
        const std::int64_t rows = shape[shape.size() - 2], columns = shape.back();
        const Shape maskHeads(shape.begin(), shape.end() - 2);
        if ((rows != 1 && rows != query.count) || (columns != 1 && columns != key.count) ||
            broadcastShape(call, heads, maskHeads) != heads)
            call.refuse("its mask doesn't fit");
        // A single row of the mask applies to all queries, a single column to all keys.
        mask.queryStep = rows == 1 ? 0 : columns;
        mask.keyStep = columns == 1 ? 0 : 1;
        mask.offsets = blockOffsets(heads, maskHeads, rows * columns);
    }

    Kernel kernel;
    kernel.results = {{Kind::real, heads}};
    for (const std::int64_t size : {layout.resultIsTransposed ? value.width : query.count,
                                    layout.resultIsTransposed ? query.count : value.width})
        kernel.results[0].shape.push_back(size);
    // If the model's settings allow it, many queries are processed with 16-bit integers, which is faster.
    if (const IntegerAttention integers(key.count, query.width, value.width, layout.scale);
        call.minQuantizedMatrixWidth() > 0 && !hasMask && !layout.newestTokenIsSeparate &&
        key.operand.type.kind == Kind::real && value.operand.type.kind == Kind::real &&
        query.width * static_cast<std::int64_t>(query.offsets.size()) >= call.minQuantizedMatrixWidth() &&
        IntegerAttention::isWorthIt(query.count, key.count, query.width)) {
        const auto headCount = static_cast<std::int64_t>(query.offsets.size());
        const std::size_t packedBytes = integers.packedBytes();
        kernel.scratchBytes = query.offsets.size() * packedBytes;
        kernel.run = [=](const Run& run) {
            const auto packed = [&](std::size_t head) {
                return run.scratch<std::byte>() + head * packedBytes;
            };
            runParts(2 * headCount, CallableRef([&](std::int64_t part) {
                         const auto head = static_cast<std::size_t>(part / 2);
                         if (part % 2 == 0)
                             integers.packKeys(key.rows(run, head), packed(head));
                         else
                             integers.packValues(value.columns(run, head), packed(head));
                     }));
            // Each part computes up to 64 queries of one head.
            constexpr std::int64_t block = IntegerAttention::maxQueries;
            const std::int64_t blocks = (query.count + block - 1) / block;
            runParts(headCount * blocks, CallableRef([&](std::int64_t part) {
                         const auto head = static_cast<std::size_t>(part / blocks);
                         const std::int64_t first = part % blocks * block;
                         const std::int64_t rowStep = layout.resultIsTransposed ? query.count : 1,
                                            columnStep = layout.resultIsTransposed ? 1 : value.width;
                         float* const result = run.out<float>() + part / blocks * query.count * value.width +
                                               first * columnStep;
                         integers.attend(packed(head), query.columns(run, head).from(0, first),
                                         std::min(block, query.count - first), {result, rowStep, columnStep});
                     }));
        };
        return kernel;
    }
    const auto newest = layout.newestTokenIsSeparate
                            ? std::optional<NewestPosition>(std::in_place, call, query, key, value)
                            : std::nullopt;
    // Processes 96 queries at a time, few enough for their scores to stay in the cache of one core.
    constexpr std::int64_t block = 96;
    const std::int64_t blocks = (query.count + block - 1) / block;
    // The scores have the layout of the result, so that no product has to transpose a large matrix.
    const bool areColumns = layout.resultIsTransposed && query.count > 1;
    kernel.run = [=](const Run& run) {
        runParts(
            blocks * static_cast<std::int64_t>(query.offsets.size()), CallableRef([&](std::int64_t part) {
                const auto head = static_cast<std::size_t>(part / blocks);
                const std::int64_t first = part % blocks * block,
                                   count = std::min(block, query.count - first);
                const std::int64_t keys = key.count;
                thread_local ThreadMemory memory;
                float* const scores = memory.floats(keys * count);
                float* const result =
                    run.out<float>() + static_cast<std::int64_t>(head) * query.count * value.width;
                // Scales the scores and adds the mask. The steps are the distances between scores.
                const auto finishScores = [&](std::int64_t queryStep, std::int64_t keyStep) {
                    if (layout.scale == 1 && !hasMask) return;
                    for (std::int64_t i = 0; i < count; ++i)
                        for (std::int64_t k = 0; k < keys; ++k) {
                            float& score = scores[i * queryStep + k * keyStep];
                            score = score * layout.scale + (hasMask ? mask.at(run, head, first + i, k) : 0);
                        }
                };
                // Both branches compute the scores, then their softmax, and then the product with the values.
                if (areColumns) {
                    const Matrix queries = query.columns(run, head).from(0, first);
                    multiplySingleThreaded(keys, count, query.width, key.rows(run, head), queries, scores,
                                           count);
                    finishScores(1, count);
                    softmaxColumns(scores, scores, keys, count, count);
                    multiplySingleThreaded(value.width, count, keys, value.columns(run, head),
                                           {scores, count, false}, result + first, query.count);
                } else {
                    const Matrix queries = query.rows(run, head).from(first, 0);
                    multiplySingleThreaded(count, keys, query.width, queries, key.columns(run, head), scores,
                                           keys);
                    if (newest)
                        newest->insertScore(run, queries.elements,
                                            run.in<float>(newest->key) + key.offsets[head] / keys, key.width,
                                            scores, keys);
                    finishScores(keys, 1);
                    softmaxRows(scores, scores, count, keys);
                    const float share = newest ? newest->removeShare(run, scores, keys) : 0;
                    multiplySingleThreaded(count, value.width, keys, {scores, keys, false},
                                           value.rows(run, head), result + first * value.width, value.width);
                    if (newest)
                        for (std::int64_t i = 0; i < value.width; ++i)
                            result[i] += share * run.in<float>(newest->value)[value.offsets[head] / keys + i];
                }
            }));
    };
    return kernel;
}

void addAttention(KernelTable& table) {
    table[fusedAttention] = [](Call& call) {
        return prepareAttention(call, {.queryIsTransposed = call.boolean("query_is_transposed"),
                                       .keyIsTransposed = call.boolean("key_is_transposed"),
                                       .valueIsTransposed = call.boolean("value_is_transposed"),
                                       .resultIsTransposed = call.boolean("result_is_transposed"),
                                       .scale = call.real("scale"),
                                       .newestTokenIsSeparate = call.has("here")});
    };
    table["scaled_dot_product_attention"] = [](Call& call) {
        const Shape shape = call.typeOf("query").shape;
        AttentionLayout layout;
        if (!shape.empty() && shape.back() > 0)
            layout.scale = 1 / std::sqrt(static_cast<float>(shape.back()));
        return prepareAttention(call, layout);
    };
}

} // namespace platform::network
