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
    EXPECT_EQ(multiplyByTransposed(a, b), (Matrix<double>{{1, 4}, {3, 10}, {5, 16}}));
    EXPECT_EQ(multiplyTransposedBy(a, Matrix<double>{{1}, {0}, {1}}), (Matrix<double>{{6}, {8}}));
    EXPECT_THROW(multiplyTransposedBy(a, b), std::invalid_argument);
}

TEST(VectorMath, HandlesEveryLength) {
    for (std::size_t length : {0, 1, 3, 4, 7, 8, 15, 16, 17, 33, 256}) {
        std::vector<double> a(length), b(length);
        double dot = 0, distance = 0;
        for (std::size_t i = 0; i < length; ++i) {
            a[i] = double(i + 1);
            b[i] = double(2 * i);
            dot += a[i] * b[i];
            distance += (a[i] - b[i]) * (a[i] - b[i]);
        }
        const std::vector<float> narrowA(a.begin(), a.end()), narrowB(b.begin(), b.end());
        EXPECT_EQ(dotProduct(a, b), dot) << length;
        EXPECT_EQ(squaredDistance(a, b), distance) << length;
        EXPECT_EQ(sum(a), double(length * (length + 1)) / 2) << length;
        EXPECT_FLOAT_EQ(dotProduct(narrowA, narrowB), float(dot)) << length;
        addScaled(a, -1, a);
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
    values[5] = -std::numeric_limits<float>::quiet_NaN();
    EXPECT_TRUE(std::isnan(largestMagnitude(values)));
    EXPECT_EQ(smallestMagnitude(values), 0.25f);
    EXPECT_EQ(largestMagnitude({}), 0);
    EXPECT_EQ(smallestMagnitude({}), 0);
}

TEST(VectorMath, FindsTheFirstMaximum) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    std::vector<float> values(70, -5);
    EXPECT_EQ(indexOfGreatest(values), 0u);
    for (const std::size_t place : {69u, 40u, 3u}) { // in the rest, the second block and the first
        values[place] = -1;
        values[place - 1] = nan;
        EXPECT_EQ(indexOfGreatest(values), place);
    }
    EXPECT_EQ(indexOfGreatest(std::vector{nan, nan}), 0u);
    EXPECT_EQ(indexOfGreatest({}), 0u);
}

TEST(RealFourierTransform, PutsAToneIntoItsOwnBin) {
    RealFourierTransform transform(400);
    std::vector<float> tone(400), power(201);
    for (std::size_t i = 0; i < tone.size(); ++i)
        tone[i] = float(std::sin(2 * std::numbers::pi * 25 * double(i) / 400));
    transform.powerSpectrum(tone, power);
    for (std::size_t bin = 0; bin < power.size(); ++bin)
        EXPECT_NEAR(power[bin], bin == 25 ? 200.0 * 200.0 : 0.0, 0.05) << bin;

    EXPECT_THROW(RealFourierTransform(401), std::invalid_argument);
    EXPECT_THROW(transform.powerSpectrum(std::span(tone).first(399), power), std::invalid_argument);
}
