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
#include <optional>
#include <utility>

namespace platform::network {
namespace {

/// The queries, keys or values: one matrix per head. A matrix has one row for each position in the sequence
/// or, if transposed, one column.
struct HeadMatrices {
    Operand operand;
    std::int64_t count = 0, width = 0; ///< positions, and elements for each of them
    bool isTransposed = false;
    std::vector<std::int64_t> offsets; ///< index of each head's first element

    HeadMatrices(const Operand& from, bool transposed) : operand(from), isTransposed(transposed) {
        const Shape& shape = from.type.shape;
        count = shape[shape.size() - (transposed ? 1 : 2)];
        width = shape[shape.size() - (transposed ? 2 : 1)];
    }
    Shape heads() const { return {operand.type.shape.begin(), operand.type.shape.end() - 2}; }

    /// Returns the matrix of a head with one row per position.
    Matrix rows(const Run& run, std::size_t head) const {
        return matrixOf(run, operand, offsets[head], operand.type.shape.back(), isTransposed);
    }
    /// Returns the matrix of a head with one column per position.
    Matrix columns(const Run& run, std::size_t head) const { return rows(run, head).transposed(); }
    /// Returns where a head starts in "newest_key" or "newest_value": those have one position, not `count`.
    std::int64_t newestOffset(std::size_t head) const { return offsets[head] / count; }
};

/// The mask that is added to the scores. A boolean mask adds 0 or -infinity, which excludes a key.
struct Mask {
    Operand operand;
    std::vector<std::int64_t> offsets; ///< index of each head's first element
    std::int64_t queryStep = 0, keyStep = 0;

    Mask(Call& call, const Shape& heads, std::int64_t queries, std::int64_t keys)
        : operand(call.input("attn_mask")) {
        Shape shape = operand.type.shape;
        while (shape.size() < 2) shape.insert(shape.begin(), 1);
        const std::int64_t rows = shape[shape.size() - 2], columns = shape.back();
        const Shape maskHeads(shape.begin(), shape.end() - 2);
        if ((rows != 1 && rows != queries) || (columns != 1 && columns != keys) ||
            broadcastShape(call, heads, maskHeads) != heads)
            call.refuse("its mask has the wrong shape");
        // A single row of the mask applies to all queries, a single column to all keys.
        queryStep = rows == 1 ? 0 : columns;
        keyStep = columns == 1 ? 0 : 1;
        offsets = blockOffsets(heads, maskHeads, rows * columns);
    }

    float at(const Run& run, std::size_t head, std::int64_t query, std::int64_t key) const {
        const std::int64_t place = offsets[head] + query * queryStep + key * keyStep;
        if (operand.type.kind == Kind::real) return run.in<float>(operand)[place];
        return run.in<std::int32_t>(operand)[place] ? 0 : -std::numeric_limits<float>::infinity();
    }
};

/// The newest token of a text decoder. Its key and value aren't in the caches yet, see
/// `AttentionLayout::cachesLackNewestToken`. There is only one query.
struct NewestToken {
    Operand cachedMask; ///< "elsewhere": 0 at the position of the newest token, 1 at all others
    Operand newestMask; ///< "here": 1 at the position of the newest token, 0 at all others
    Operand key, value;

    NewestToken(Call& call, const HeadMatrices& queries, const HeadMatrices& cachedKeys,
                const HeadMatrices& cachedValues)
        : cachedMask(realInput(call, "elsewhere")),
          newestMask(realInput(call, "here")),
          key(realInput(call, "newest_key")),
          value(realInput(call, "newest_value")) {
        const std::int64_t positions = cachedKeys.count;
        if (queries.count != 1 || cachedMask.type.count() != positions ||
            newestMask.type.count() != positions ||
            key.type.count() * positions != cachedKeys.operand.type.count() ||
            value.type.count() * positions != cachedValues.operand.type.count())
            call.refuse("its cache update has the wrong shape");
    }

    /// Replaces the score at the position of the newest token by the product of the query and its key.
    void insertScore(const Run& run, const float* query, const float* newestKey, std::int64_t width,
                     float* scores, std::int64_t count) const {
        float newestScore = 0;
        for (std::int64_t i = 0; i < width; ++i) newestScore += query[i] * newestKey[i];
        const float *const isCached = run.in<float>(cachedMask), *const isNewest = run.in<float>(newestMask);
        for (std::int64_t i = 0; i < count; ++i)
            scores[i] = scores[i] * isCached[i] + newestScore * isNewest[i];
    }
    /// Returns the weight of the newest token and sets it to 0 in `weights`, by which the cached values will
    /// be multiplied.
    float extractWeight(const Run& run, float* weights, std::int64_t count) const {
        const float *const isCached = run.in<float>(cachedMask), *const isNewest = run.in<float>(newestMask);
        float newestWeight = 0;
        for (std::int64_t i = 0; i < count; ++i) {
            newestWeight += weights[i] * isNewest[i];
            weights[i] *= isCached[i];
        }
        return newestWeight;
    }
};

/// An attention that is ready to be computed.
struct Attention {
    AttentionLayout layout;
    HeadMatrices queries, keys, values;
    std::optional<Mask> mask;
    std::optional<NewestToken> newestToken; ///< set if `layout.cachesLackNewestToken` is

    std::int64_t headCount() const { return static_cast<std::int64_t>(queries.offsets.size()); }

    /// Computes the attention in single precision.
    void compute(const Run& run) const {
        constexpr std::int64_t maxQueries = 96; // their scores stay in the cache of one core
        forEachBlock(maxQueries, [&](std::size_t head, std::int64_t first, std::int64_t count) {
            attend(run, head, first, count);
        });
    }

    /// Computes the attention with 16-bit integers. The scratch memory holds the packed keys and values of
    /// all heads.
    void computeWith(const IntegerAttention& integerAttention, const Run& run) const {
        const auto packed = [&](std::size_t head) {
            return run.scratch<std::byte>() + head * integerAttention.packedBytes();
        };
        runParts(2 * headCount(), CallableRef([&](std::int64_t part) {
                     const auto head = static_cast<std::size_t>(part / 2);
                     if (part % 2 == 0)
                         integerAttention.packKeys(keys.rows(run, head), packed(head));
                     else
                         integerAttention.packValues(values.columns(run, head), packed(head));
                 }));
        const auto attendBlock = [&](std::size_t head, std::int64_t first, std::int64_t count) {
            // `attend` writes one column per query. The elements of such a column are adjacent, unless the
            // result is transposed.
            OutputMatrix result{.elements = resultOf(run, head), .rowStep = 1, .columnStep = values.width};
            if (layout.resultIsTransposed) {
                result.rowStep = queries.count;
                result.columnStep = 1;
            }
            result.elements += first * result.columnStep;
            integerAttention.attend(packed(head), queries.columns(run, head).from(0, first), count, result);
        };
        forEachBlock(IntegerAttention::maxQueries, attendBlock);
    }

private:
    /// Calls body(head, first query, number of queries) for blocks of up to `maxQueries`, on all threads.
    template<typename Body>
    void forEachBlock(std::int64_t maxQueries, const Body& body) const {
        const std::int64_t blocks = (queries.count + maxQueries - 1) / maxQueries; // in each head
        runParts(headCount() * blocks, CallableRef([&](std::int64_t part) {
                     const std::int64_t first = part % blocks * maxQueries;
                     body(static_cast<std::size_t>(part / blocks), first,
                          std::min(maxQueries, queries.count - first));
                 }));
    }

    /// Returns where the results of a head start.
    float* resultOf(const Run& run, std::size_t head) const {
        return run.out<float>() + static_cast<std::int64_t>(head) * queries.count * values.width;
    }

    /// Computes the results of some queries: their scores, then the softmax, and then the product with the
    /// values.
    void attend(const Run& run, std::size_t head, std::int64_t first, std::int64_t count) const {
        thread_local ThreadMemory memory;
        float* const scores = memory.floats(keys.count * count);
        float* const result = resultOf(run, head);
        // If the result has one column per query, the scores get one, too. So no product has to transpose a
        // large matrix.
        if (layout.resultIsTransposed && queries.count > 1) {
            multiplySingleThreaded(keys.count, count, keys.width, keys.rows(run, head),
                                   queries.columns(run, head).from(0, first), scores, count);
            scaleAndMask(run, head, first, count, scores, /*queryStep*/ 1, /*keyStep*/ count);
            softmaxColumns(scores, scores, keys.count, count, count);
            multiplySingleThreaded(values.width, count, keys.count, values.columns(run, head),
                                   {.elements = scores, .rowStep = count}, result + first, queries.count);
            return;
        }
        const Matrix queryRows = queries.rows(run, head).from(first, 0);
        multiplySingleThreaded(count, keys.count, keys.width, queryRows, keys.columns(run, head), scores,
                               keys.count);
        // If `keys` and `values` are caches that lack the newest token, its score is inserted here, and its
        // value is added below. There is only one query then, so the function didn't return above.
        if (newestToken)
            newestToken->insertScore(run, queryRows.elements,
                                     run.in<float>(newestToken->key) + keys.newestOffset(head), keys.width,
                                     scores, keys.count);
        scaleAndMask(run, head, first, count, scores, /*queryStep*/ keys.count, /*keyStep*/ 1);
        softmaxRows(scores, scores, count, keys.count);
        const float newestWeight = newestToken ? newestToken->extractWeight(run, scores, keys.count) : 0;
        multiplySingleThreaded(count, values.width, keys.count, {.elements = scores, .rowStep = keys.count},
                               values.rows(run, head), result + first * values.width, values.width);
        if (newestToken) { // `result` points to the result of the only query
            const float* const newestValue = run.in<float>(newestToken->value) + values.newestOffset(head);
            for (std::int64_t i = 0; i < values.width; ++i) result[i] += newestWeight * newestValue[i];
        }
    }

    /// Multiplies the scores of `count` queries by `layout.scale` and adds the mask.
    void scaleAndMask(const Run& run, std::size_t head, std::int64_t firstQuery, std::int64_t count,
                      float* scores, std::int64_t queryStep, std::int64_t keyStep) const {
        if (layout.scale == 1 && !mask) return;
        for (std::int64_t query = 0; query < count; ++query)
            for (std::int64_t key = 0; key < keys.count; ++key) {
                float& score = scores[query * queryStep + key * keyStep];
                score = score * layout.scale + (mask ? mask->at(run, head, firstQuery + query, key) : 0);
            }
    }
};

} // namespace

Kernel prepareAttention(Call& call, const AttentionLayout& layout) {
    const auto matrices = [&](std::string_view name, bool isTransposed) {
        const Operand operand = call.input(name);
        if (operand.type.kind == Kind::integer || operand.type.shape.size() < 2)
            call.refuse("its operands have incompatible shapes");
        return HeadMatrices(operand, isTransposed);
    };
    HeadMatrices queries = matrices("query", layout.queryIsTransposed),
                 keys = matrices("key", layout.keyIsTransposed),
                 values = matrices("value", layout.valueIsTransposed);
    if (queries.width != keys.width || keys.count != values.count)
        call.refuse("its operands have incompatible shapes");
    // Here, `heads` stands for all leading dimensions, such as batches and heads. They may be broadcast.
    const Shape heads =
        broadcastShape(call, broadcastShape(call, queries.heads(), keys.heads()), values.heads());
    for (HeadMatrices* each : {&queries, &keys, &values})
        each->offsets = blockOffsets(heads, each->heads(), each->count * each->width);
    std::optional<Mask> mask;
    if (call.has("attn_mask")) mask.emplace(call, heads, queries.count, keys.count);
    std::optional<NewestToken> newestToken;
    if (layout.cachesLackNewestToken) newestToken.emplace(call, queries, keys, values);
    const Attention attention{layout, queries, keys, values, mask, newestToken};

    Shape resultShape = heads;
    if (layout.resultIsTransposed)
        resultShape.insert(resultShape.end(), {values.width, queries.count});
    else
        resultShape.insert(resultShape.end(), {queries.count, values.width});
    Kernel kernel;
    kernel.results = {{Kind::real, std::move(resultShape)}};

    // 16-bit integers are faster if there are many queries. The setting that allows 8-bit weights in wide
    // matrices allows 16-bit integers in wide attentions.
    const std::int64_t minWidth = call.minQuantizedMatrixWidth();
    const bool allowsIntegers = minWidth > 0 && queries.width * attention.headCount() >= minWidth;
    if (allowsIntegers && !mask && !newestToken && keys.operand.type.kind == Kind::real &&
        values.operand.type.kind == Kind::real &&
        IntegerAttention::isWorthIt(queries.count, keys.count, queries.width)) {
        const IntegerAttention integerAttention(keys.count, queries.width, values.width, layout.scale);
        kernel.scratchBytes = queries.offsets.size() * integerAttention.packedBytes();
        kernel.run = [=](const Run& run) { attention.computeWith(integerAttention, run); };
        return kernel;
    }
    kernel.run = [=](const Run& run) { attention.compute(run); };
    return kernel;
}

void addAttention(KernelTable& table) {
    table[fusedAttention] = [](Call& call) {
        return prepareAttention(call, {.queryIsTransposed = call.boolean("query_is_transposed"),
                                       .keyIsTransposed = call.boolean("key_is_transposed"),
                                       .valueIsTransposed = call.boolean("value_is_transposed"),
                                       .resultIsTransposed = call.boolean("result_is_transposed"),
                                       .scale = call.real("scale"),
                                       .cachesLackNewestToken = call.has("newest_key")});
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
