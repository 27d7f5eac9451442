#include "Platform/Models/Kernels/Softmax.h"

#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"

#include <limits>

namespace platform::network {

// The greatest element of a row is subtracted first, so that no exponential overflows.
LAVENA_VECTORIZED void softmaxRows(const float* x, float* to, std::int64_t rows, std::int64_t columns) {
    for (std::int64_t row = 0; row < rows; ++row, x += columns, to += columns) {
        float greatest = -std::numeric_limits<float>::infinity();
#pragma omp simd reduction(max : greatest)
        for (std::int64_t i = 0; i < columns; ++i) greatest = greatest < x[i] ? x[i] : greatest;
        float sum = 0;
#pragma omp simd reduction(+ : sum)
        for (std::int64_t i = 0; i < columns; ++i) {
            const float share = exponential(x[i] - greatest);
            to[i] = share;
            sum += share;
        }
        const float scale = 1 / sum;
#pragma GCC ivdep
        for (std::int64_t i = 0; i < columns; ++i) to[i] *= scale;
    }
}

// Processes up to 64 adjacent columns together. The greatest element of a column is subtracted first, so that
// no exponential overflows.
LAVENA_VECTORIZED void softmaxColumns(const float* x, float* to, std::int64_t rows, std::int64_t rowStep,
                                      std::int64_t columns) {
    if (rows == 0) return;
    constexpr std::int64_t maxWidth = 64;
    float greatest[maxWidth], sum[maxWidth];
    for (std::int64_t start = 0; start < columns; start += maxWidth) {
        const std::int64_t width = columns - start < maxWidth ? columns - start : maxWidth;
        for (std::int64_t i = 0; i < width; ++i) {
            greatest[i] = x[start + i];
            sum[i] = 0;
        }
        for (std::int64_t row = 1; row < rows; ++row) {
            const float* const from = x + row * rowStep + start;
            for (std::int64_t i = 0; i < width; ++i)
                greatest[i] = greatest[i] < from[i] ? from[i] : greatest[i];
        }
        for (std::int64_t row = 0; row < rows; ++row) {
            const float* const from = x + row * rowStep + start;
            float* const share = to + row * rowStep + start;
#pragma GCC ivdep
            for (std::int64_t i = 0; i < width; ++i) {
                share[i] = exponential(from[i] - greatest[i]);
                sum[i] += share[i];
            }
        }
        for (std::int64_t row = 0; row < rows; ++row) {
            float* const share = to + row * rowStep + start;
            for (std::int64_t i = 0; i < width; ++i) share[i] /= sum[i];
        }
    }
}

} // namespace platform::network
