#include "Platform/Models/Gemm.h"
#include "Platform/Models/Kernels.h"

#include <algorithm>
#include <cmath>

namespace platform::network {
namespace {

/// softmax(query · keyᵀ / √width + mask) · value, for each leading index.
Kernel prepareAttention(Call& call) {
    const Operand query = call.input("query"), key = call.input("key"), value = call.input("value");
    const bool hasMask = call.has("attn_mask");
    const Operand mask = hasMask ? call.input("attn_mask") : Operand{};
    const Shape &q = query.type.shape, &k = key.type.shape, &v = value.type.shape;
    const std::size_t rank = q.size();
    if (rank < 3 || k.size() != rank || v.size() != rank || !std::equal(q.begin(), q.end() - 2, k.begin()) ||
        !std::equal(q.begin(), q.end() - 2, v.begin()) || q[rank - 1] != k[rank - 1] ||
        k[rank - 2] != v[rank - 2])
        call.refuse("its operands' shapes don't fit");
    const std::int64_t rows = q[rank - 2], width = q[rank - 1], keys = k[rank - 2], valueWidth = v[rank - 1];
    const std::int64_t count = width == 0 ? 0 : query.type.count() / std::max<std::int64_t>(rows * width, 1);

    // The mask's elements by query, key and leading index; dimensions of size 1 are repeated.
    const Shape maskShape = mask.type.shape;
    if (maskShape.size() > rank) call.refuse("its mask doesn't fit");
    Shape maskSteps(rank, 0);
    std::int64_t step = 1;
    for (std::size_t i = maskShape.size(); hasMask && i-- > 0;) {
        const std::size_t dimension = rank - maskShape.size() + i;
        const std::int64_t wanted = dimension == rank - 1 ? keys : q[dimension];
        if (maskShape[i] != 1 && maskShape[i] != wanted) call.refuse("its mask doesn't fit");
        if (maskShape[i] != 1) maskSteps[dimension] = step;
        step *= maskShape[i];
    }

    Kernel kernel;
    kernel.results = {{Kind::real, q}};
    kernel.results[0].shape.back() = valueWidth;
    kernel.scratchBytes = static_cast<std::size_t>(rows * keys) * sizeof(float);
    kernel.run = [=](const Run& run) {
        const float scale = 1 / std::sqrt(static_cast<float>(width));
        float* scores = run.scratch<float>();
        for (std::int64_t number = 0; number < count; ++number) {
            std::int64_t rest = number, maskAt = 0;
            for (std::size_t i = rank - 2; i-- > 0;) {
                maskAt += rest % query.type.shape[i] * maskSteps[i];
                rest /= query.type.shape[i];
            }
            multiply(rows, keys, width, {run.in<float>(query) + number * rows * width, width, false},
                     {run.in<float>(key) + number * keys * width, width, true}, scores, keys);
            for (std::int64_t row = 0; row < rows; ++row) {
                float* line = scores + row * keys;
                for (std::int64_t i = 0; i < keys; ++i) {
                    line[i] *= scale;
                    if (!hasMask) continue;
                    const std::int64_t at = maskAt + row * maskSteps[rank - 2] + i * maskSteps[rank - 1];
                    if (mask.type.kind == Kind::real)
                        line[i] += run.in<float>(mask)[at];
                    else if (!run.in<std::int32_t>(mask)[at])
                        line[i] = -INFINITY;
                }
                const float top = *std::max_element(line, line + keys);
                float sum = 0;
                for (std::int64_t i = 0; i < keys; ++i) sum += line[i] = std::exp(line[i] - top);
                for (std::int64_t i = 0; i < keys; ++i) line[i] /= sum;
            }
            multiply(rows, valueWidth, keys, {scores, keys, false},
                     {run.in<float>(value) + number * keys * valueWidth, valueWidth, false},
                     run.out<float>() + number * rows * valueWidth, valueWidth);
        }
    };
    return kernel;
}

} // namespace

void addAttention(KernelTable& table) { table["scaled_dot_product_attention"] = prepareAttention; }

} // namespace platform::network
