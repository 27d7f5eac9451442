#include "Platform/Compute/FourierTransform.h"
#include "Platform/Compute/Matrix.h"
#include "Platform/Compute/VectorMath.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>

using namespace platform;

TEST(Matrix, MultipliesWithTransposes) {
    const Matrix<double> a{{1, 2}, {3, 4}, {5, 6}};
    const Matrix<double> b{{1, 0}, {2, 1}};
    const Matrix<double> firstAndLast{{1}, {0}, {1}}; // a column that adds up the first and the last row
    EXPECT_EQ(multiplyByTransposed(a, b), (Matrix<double>{{1, 4}, {3, 10}, {5, 16}})) << "a · bᵀ";
    EXPECT_EQ(multiplyTransposedBy(a, firstAndLast), (Matrix<double>{{1 + 5}, {2 + 6}})) << "aᵀ · column";
    EXPECT_THROW(multiplyTransposedBy(a, b), std::invalid_argument) << "a has three rows, b has two";
}

TEST(VectorMath, HandlesEveryLength) {
    // Vector registers hold up to 8 numbers. The rest of a longer vector is computed separately.
    for (std::size_t length : {0, 1, 3, 4, 7, 8, 15, 16, 17, 33, 256}) {
        std::vector<double> a(length), b(length);
        double dot = 0, distance = 0;
        for (std::size_t i = 0; i < length; ++i) {
            a[i] = double(i + 1);
            b[i] = double(2 * i);
            dot += a[i] * b[i];
            distance += (a[i] - b[i]) * (a[i] - b[i]);
        }
        const std::vector<float> floatA(a.begin(), a.end()), floatB(b.begin(), b.end());
        EXPECT_EQ(dotProduct(a, b), dot) << length;
        EXPECT_EQ(squaredDistance(a, b), distance) << length;
        EXPECT_EQ(sum(a), double(length * (length + 1)) / 2) << length;
        EXPECT_FLOAT_EQ(dotProduct(floatA, floatB), float(dot)) << length;
        addScaled(a, -1, a); // adds -1 · a to a
        EXPECT_EQ(sum(a), 0) << length;
    }
}

TEST(VectorMath, PropagatesNan) {
    std::vector<double> values(20, 1.0);
    values[13] = std::numeric_limits<double>::quiet_NaN();
    EXPECT_TRUE(std::isnan(squaredDistance(values, std::vector<double>(20))));
    EXPECT_TRUE(std::isnan(sum(values)));
}

TEST(VectorMath, MagnitudesIgnoreTheSign) {
    std::vector<float> values(37, -0.5f);
    values[20] = 0.25f;
    values[36] = -2;
    EXPECT_EQ(largestMagnitude(values), 2);
    EXPECT_EQ(smallestMagnitude(values), 0.25f);
    EXPECT_EQ(largestMagnitude({}), 0);
    EXPECT_EQ(smallestMagnitude({}), 0);
}

TEST(VectorMath, LargestMagnitudePropagatesNanAndSmallestSkipsIt) {
    std::vector<float> values(37, -0.5f);
    values[5] = -std::numeric_limits<float>::quiet_NaN();
    values[20] = 0.25f;
    EXPECT_TRUE(std::isnan(largestMagnitude(values)));
    EXPECT_EQ(smallestMagnitude(values), 0.25f);
}

TEST(VectorMath, FindsTheFirstMaximumAndSkipsNan) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    std::vector<float> values(70, -5); // compared in two blocks of 32, then one by one
    EXPECT_EQ(indexOfGreatest(values), 0u);
    for (const std::size_t place : {69u, 40u, 3u}) { // one by one, in the second block, in the first
        values[place] = -1;
        values[place - 1] = nan;
        EXPECT_EQ(indexOfGreatest(values), place);
    }
}

TEST(VectorMath, WithoutAMaximumItsIndexIsZero) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    EXPECT_EQ(indexOfGreatest(std::vector{nan, nan}), 0u);
    EXPECT_EQ(indexOfGreatest({}), 0u);
}

TEST(RealFourierTransform, PutsAToneIntoItsOwnBin) {
    constexpr int length = 400, periods = 25;
    RealFourierTransform transform(length);
    std::vector<float> tone(length), power(length / 2 + 1);
    for (std::size_t i = 0; i < tone.size(); ++i)
        tone[i] = float(std::sin(2 * std::numbers::pi * periods * double(i) / length));
    transform.powerSpectrum(tone, power);
    const double powerOfTone = std::pow(length / 2, 2);
    for (std::size_t bin = 0; bin < power.size(); ++bin)
        EXPECT_NEAR(power[bin], bin == periods ? powerOfTone : 0.0, 0.05) << bin;

    EXPECT_THROW(RealFourierTransform(length + 1), std::invalid_argument) << "an odd length";
    EXPECT_THROW(transform.powerSpectrum(std::span(tone).first(length - 1), power), std::invalid_argument);
}
