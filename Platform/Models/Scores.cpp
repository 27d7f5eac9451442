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
    constexpr std::size_t most = 2048;
    float block[most];
    ScoreSummary summary;
    // The sum is relative to the greatest score so far, which keeps it in range. `top` starts finite, so that
    // the sum isn't NaN while every score is -infinity.
    float top = std::numeric_limits<float>::lowest(), sum = 0;
    for (std::size_t start = 0; start < scores.size(); start += most) {
        const std::size_t count = std::min(most, scores.size() - start);
        convert(scores.data() + start, block, count);
        if (const float here = scaleAndFindTop(block, count, factor); here > top) {
            summary.greatest = here;
            summary.greatestIndex =
                start + static_cast<std::size_t>(std::find(block, block + count, here) - block);
            sum *= std::exp(top - here);
            top = here;
        }
        sum += sumOfExponentials(block, count, top);
    }
    summary.logSumExp = top + std::log(sum);
    return summary;
}

} // namespace platform
