#include "Platform/Models/MLModelError.h"
#include "Platform/Models/MLMultiArray.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstdint>
#include <limits>

using platform::Float16;
using platform::MLModelError;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using testing::ElementsAre;

namespace {

/// Two rows of 3 elements, with a gap of 13 elements after each.
MLMultiArray padded(MLMultiArrayDataType type) {
    const MLMultiArray wide({2, 16}, type);
    return MLMultiArray(wide.memory(), {2, 3}, type, /*strides=*/{16, 1});
}

} // namespace

TEST(MLMultiArray, ConvertsElementsWhenCopyingIntoRowsWithGaps) {
    const auto source = MLMultiArray::ofFloats({2, 3}, {-1.75f, 0.5f, 1, 2.9f, 300, 70000});
    for (const auto type : {MLMultiArrayDataType::float32, MLMultiArrayDataType::float64}) {
        const MLMultiArray target = padded(type);
        target.copyFrom(source);
        EXPECT_EQ(target.toFloats(), source.toFloats());
        EXPECT_EQ((target[{1, 1}]), 300);
        EXPECT_EQ(target[4], 300);
    }
    const MLMultiArray integers = padded(MLMultiArrayDataType::int32);
    integers.copyFrom(source);
    EXPECT_THAT(integers.toInts(), ElementsAre(-1, 0, 1, 2, 300, 70000)) << "rounded towards zero";
    const MLMultiArray bytes = padded(MLMultiArrayDataType::int8);
    bytes.copyFrom(source);
    EXPECT_THAT(bytes.toInts(), ElementsAre(-1, 0, 1, 2, 127, 127)) << "the greatest byte is 127";
}

TEST(MLMultiArray, CopiesRowByRowIntoAnotherShape) {
    const MLMultiArray twoRows = padded(MLMultiArrayDataType::float32);
    for (int i = 0; i < 6; ++i) twoRows.set(i, i);
    const MLMultiArray threeRows({3, 2}, MLMultiArrayDataType::float32);
    threeRows.copyFrom(twoRows);
    EXPECT_THAT(threeRows.toFloats(), ElementsAre(0, 1, 2, 3, 4, 5));
}

TEST(MLMultiArray, StridesCanTransposeAMatrix) {
    const auto matrix = MLMultiArray::ofFloats({2, 3}, {1, 2, 3, 4, 5, 6});
    const MLMultiArray transposed(matrix.memory(), {3, 2}, MLMultiArrayDataType::float32, /*strides=*/{1, 3});
    EXPECT_THAT(transposed.toFloats(), ElementsAre(1, 4, 2, 5, 3, 6));
}

// Arrays convert many numbers at once, and `Float16` converts a single one.
TEST(MLMultiArray, ConvertsToHalfPrecisionAsFloat16Does) {
    // From 2^-25, which is too small for half precision, to over 2^11, with fractions that must be rounded.
    std::vector<float> values;
    for (int i = 0; i < 37; ++i) values.push_back(std::ldexp(1.0f + 0.0007f * i, i - 25) * (i % 2 ? -1 : 1));
    values.push_back(std::numeric_limits<float>::infinity());
    const auto floats = MLMultiArray::ofFloats({std::int64_t(values.size())}, values);
    const MLMultiArray half(floats.shape(), MLMultiArrayDataType::float16);
    half.copyFrom(floats);
    for (std::size_t i = 0; i < values.size(); ++i) {
        EXPECT_EQ(float(half.data<Float16>()[i]), float(Float16(values[i]))) << i;
        EXPECT_EQ(half.toFloats()[i], float(Float16(values[i]))) << i;
    }
}

TEST(MLMultiArray, FillLeavesTheGapsBetweenRowsAlone) {
    const MLMultiArray rows = padded(MLMultiArrayDataType::float16);
    rows.fill(1.5);
    EXPECT_THAT(rows.toFloats(), testing::Each(1.5f));
    EXPECT_EQ(float(rows.data<Float16>()[3]), 0) << "the first element of the gap";
}

TEST(MLMultiArray, SharesItsElementsUnlessTheyAreCopiedExplicitly) {
    const MLMultiArray array({2}, MLMultiArrayDataType::int32);
    const MLMultiArray shared = array;
    const MLMultiArray copied = array.copy();
    array.set(1, 7);
    EXPECT_EQ(shared[1], 7);
    EXPECT_EQ(copied[1], 0);
}

TEST(MLMultiArray, RejectsInvalidShapesAndIndices) {
    const MLMultiArray array({2, 3}, MLMultiArrayDataType::float32);
    EXPECT_THROW(MLMultiArray({2, -1}, MLMultiArrayDataType::float32), MLModelError);
    EXPECT_THROW(MLMultiArray({1LL << 40, 1LL << 40}, MLMultiArrayDataType::float32), MLModelError);
    EXPECT_THROW(array[6], MLModelError);
    EXPECT_THROW((array[{0, 3}]), MLModelError);
    EXPECT_THROW(array.data<double>(), MLModelError) << "its elements are floats";
    EXPECT_THROW(array.copyFrom(MLMultiArray({5}, MLMultiArrayDataType::float32)), MLModelError);
}

TEST(MLMultiArray, CanBeEmptyOrASingleNumber) {
    EXPECT_EQ(MLMultiArray({0, 4}, MLMultiArrayDataType::float32).toFloats().size(), 0u);
    EXPECT_EQ(MLMultiArray({}, MLMultiArrayDataType::float32).count(), 1);
}
