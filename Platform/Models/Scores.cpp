#include "Platform/Models/Scores.h"

#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"

#include <algorithm>
#include <cmath>

namespace platform {
namespace {

LAVENA_VECTORIZED float scaleAndFindTop(float* x, std::size_t count, float factor) {
    float top = -std::numeric_limits<float>::infinity();
#pragma omp simd reduction(max : top)
    for (std::size_t i = 0; i < count; ++i) {
        x[i] *= factor;
        top = top < x[i] ? x[i] : top;
    }
    return top;
}

LAVENA_VECTORIZED float sumOfExponentials(const float* x, std::size_t count, float top) {
    float sum = 0;
#pragma omp simd reduction(+ : sum)
    for (std::size_t i = 0; i < count; ++i) sum += network::exponential(x[i] - top);
    return sum;
}

} // namespace

ScoreSummary summarizeScores(std::span<const Float16> scores, float factor) {
    constexpr std::size_t blockSize = 2048; // few enough scores to stay in the cache
    float block[blockSize];
    ScoreSummary summary;
    // `sum` adds up exp(score - top), where `top` is the greatest score so far. So no exponential overflows.
    // `top` starts with a finite number because scores may be -infinity, and -infinity - -infinity is NaN.
    float top = std::numeric_limits<float>::lowest(), sum = 0;
    for (std::size_t start = 0; start < scores.size(); start += blockSize) {
        const std::size_t count = std::min(blockSize, scores.size() - start);
        convert(scores.data() + start, block, count);
        if (const float blockTop = scaleAndFindTop(block, count, factor); blockTop > top) {
            summary.greatest = blockTop;
            summary.greatestIndex =
                start + static_cast<std::size_t>(std::find(block, block + count, blockTop) - block);
            sum *= std::exp(top - blockTop); // as if the new top had been used from the start
            top = blockTop;
        }
        sum += sumOfExponentials(block, count, top);
    }
    summary.logSumExp = top + std::log(sum);
    return summary;
}

} // namespace platform
