#include "Platform/Models/Scores.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

using platform::Float16;
using platform::summarizeScores;

TEST(Scores, SummaryFindsTheGreatestAndTheLogSumExp) {
    constexpr std::size_t count = 5001, blockSize = 2048; // two blocks and a remainder
    constexpr float greatest = 60;
    for (const std::size_t place : {std::size_t{0}, blockSize - 1, blockSize, count - 1}) {
        std::vector<Float16> scores(count);
        for (std::size_t i = 0; i < count; ++i) scores[i] = static_cast<Float16>(i % 7 * 0.5f - 40);
        scores[place] = static_cast<Float16>(greatest);
        scores[100] = static_cast<Float16>(-INFINITY);
        for (const float factor : {1.0f, 0.1f}) {
            double sum = 0;
            for (const Float16 score : scores) sum += std::exp(static_cast<double>(score) * factor);
            const auto summary = summarizeScores(scores, factor);
            EXPECT_EQ(summary.greatestIndex, place);
            EXPECT_FLOAT_EQ(summary.greatest, greatest * factor);
            EXPECT_NEAR(summary.logSumExp, std::log(sum), 1e-4) << place << " x " << factor;
        }
    }
}

TEST(Scores, SummaryHandlesInfinityAndNan) {
    const auto infinity = static_cast<Float16>(INFINITY);
    EXPECT_EQ(summarizeScores({}).logSumExp, -INFINITY);
    EXPECT_EQ(summarizeScores(std::vector<Float16>(3, -infinity)).logSumExp, -INFINITY);
    // The probability of an infinite score would be infinity / infinity.
    EXPECT_TRUE(std::isnan(summarizeScores(std::vector<Float16>{1, infinity}).logSumExp));
    EXPECT_TRUE(std::isnan(summarizeScores(std::vector<Float16>{1, static_cast<Float16>(NAN)}).logSumExp));
}
