#include "Platform/Models/Kernels/Softmax.h"

#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"

#include <limits>

namespace platform::network {
namespace {

LAVENA_VECTORIZED void rowsVectorized(const float* x, float* to, std::int64_t rows, std::int64_t count) {
    for (std::int64_t row = 0; row < rows; ++row, x += count, to += count) {
        float top = -std::numeric_limits<float>::infinity();
#pragma omp simd reduction(max : top)
        for (std::int64_t i = 0; i < count; ++i) top = top < x[i] ? x[i] : top;
        float sum = 0;
#pragma omp simd reduction(+ : sum)
        for (std::int64_t i = 0; i < count; ++i) {
            const float share = exponential(x[i] - top);
            to[i] = share;
            sum += share;
        }
        const float scale = 1 / sum;
#pragma GCC ivdep
        for (std::int64_t i = 0; i < count; ++i) to[i] *= scale;
    }
}

// Processes up to 64 adjacent columns together. The greatest element of a column is subtracted first, so that
// no exponential overflows.
LAVENA_VECTORIZED void columnsVectorized(const float* x, float* to, std::int64_t count, std::int64_t stride,
                                         std::int64_t width) {
    constexpr std::int64_t blockWidth = 64;
    float top[blockWidth], sum[blockWidth];
    for (std::int64_t start = 0; start < width; start += blockWidth) {
        const std::int64_t columns = width - start < blockWidth ? width - start : blockWidth;
        for (std::int64_t i = 0; i < columns; ++i) top[i] = x[start + i], sum[i] = 0;
        for (std::int64_t row = 1; row < count; ++row) {
            const float* const from = x + row * stride + start;
            for (std::int64_t i = 0; i < columns; ++i) top[i] = top[i] < from[i] ? from[i] : top[i];
        }
        for (std::int64_t row = 0; row < count; ++row) {
            const float* const from = x + row * stride + start;
            float* const share = to + row * stride + start;
#pragma GCC ivdep
            for (std::int64_t i = 0; i < columns; ++i) {
                share[i] = exponential(from[i] - top[i]);
                sum[i] += share[i];
            }
        }
        for (std::int64_t row = 0; row < count; ++row) {
            float* const share = to + row * stride + start;
            for (std::int64_t i = 0; i < columns; ++i) share[i] /= sum[i];
        }
    }
}

} // namespace

void softmaxRows(const float* x, float* to, std::int64_t rows, std::int64_t count) {
    rowsVectorized(x, to, rows, count);
}

void softmaxColumns(const float* x, float* to, std::int64_t count, std::int64_t stride, std::int64_t width) {
    if (count > 0) columnsVectorized(x, to, count, stride, width);
}

} // namespace platform::network
