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

// Rows of 3 elements with a stride of 16, like a caller's padded ones.
MLMultiArray padded(MLMultiArrayDataType type) {
    const MLMultiArray whole({2, 16}, type);
    return MLMultiArray(whole.memory(), {2, 3}, type, {16, 1});
}

} // namespace

TEST(MLMultiArray, CopiesBetweenAnyTypesAndStrides) {
    const auto source = MLMultiArray::ofFloats({2, 3}, {-1.75f, 0.5f, 1, 2.9f, 300, 70000});
    for (const auto type : {MLMultiArrayDataType::float32, MLMultiArrayDataType::float64}) {
        const MLMultiArray target = padded(type);
        target.copyFrom(source);
        EXPECT_EQ(target.toFloats(), source.toFloats());
        EXPECT_EQ((target[{1, 1}]), 300);
        EXPECT_EQ(target[4], 300);
    }
    const MLMultiArray whole = padded(MLMultiArrayDataType::int32);
    whole.copyFrom(source);
    EXPECT_THAT(whole.toInts(), ElementsAre(-1, 0, 1, 2, 300, 70000));
    const MLMultiArray bytes = padded(MLMultiArrayDataType::int8);
    bytes.copyFrom(source);
    EXPECT_THAT(bytes.toInts(), ElementsAre(-1, 0, 1, 2, 127, 127)) << "too large for a byte";

    // An array of another shape but the same size is filled in row-major order, even from a padded source.
    const MLMultiArray turned({3, 2}, MLMultiArrayDataType::float32);
    const MLMultiArray gaps = padded(MLMultiArrayDataType::float32);
    gaps.copyFrom(source);
    turned.copyFrom(gaps);
    EXPECT_EQ(turned.toFloats(), source.toFloats());
    const MLMultiArray transposed(source.memory(), {3, 2}, MLMultiArrayDataType::float32, {1, 3});
    EXPECT_THAT(transposed.toFloats(), ElementsAre(-1.75f, 2.9f, 0.5f, 300, 1, 70000));
}

TEST(MLMultiArray, HalfPrecisionRoundsTheSameInBlocksAndInSingleValues) {
    std::vector<float> values;
    for (int i = 0; i < 37; ++i) values.push_back(std::ldexp(1.0f + 0.0007f * i, i - 25) * (i % 2 ? -1 : 1));
    values.push_back(std::numeric_limits<float>::infinity());
    const auto single = MLMultiArray::ofFloats({std::int64_t(values.size())}, values);
    const MLMultiArray half(single.shape(), MLMultiArrayDataType::float16);
    half.copyFrom(single);
    for (std::size_t i = 0; i < values.size(); ++i) {
        EXPECT_EQ(float(half.data<Float16>()[i]), float(Float16(values[i]))) << i;
        EXPECT_EQ(half.toFloats()[i], float(Float16(values[i]))) << i;
    }
}

TEST(MLMultiArray, FillLeavesTheGapsBetweenRowsAlone) {
    const MLMultiArray rows = padded(MLMultiArrayDataType::float16);
    rows.fill(1.5);
    EXPECT_THAT(rows.toFloats(), testing::Each(1.5f));
    EXPECT_EQ(float(rows.data<Float16>()[3]), 0);
}

TEST(MLMultiArray, CopiesShareTheirElementsAndCopyDoesNot) {
    const MLMultiArray first({2}, MLMultiArrayDataType::int32);
    const MLMultiArray same = first;
    const MLMultiArray other = first.copy();
    first.set(1, 7);
    EXPECT_EQ(same[1], 7);
    EXPECT_EQ(other[1], 0);
}

TEST(MLMultiArray, RejectsInvalidShapesAndIndices) {
    const MLMultiArray array({2, 3}, MLMultiArrayDataType::float32);
    EXPECT_THROW(MLMultiArray({2, -1}, MLMultiArrayDataType::float32), MLModelError);
    EXPECT_THROW(MLMultiArray({1LL << 40, 1LL << 40}, MLMultiArrayDataType::float32), MLModelError);
    EXPECT_THROW(array[6], MLModelError);
    EXPECT_THROW((array[{0, 3}]), MLModelError);
    EXPECT_THROW(array.data<double>(), MLModelError);
    EXPECT_THROW(array.copyFrom(MLMultiArray({5}, MLMultiArrayDataType::float32)), MLModelError);
    EXPECT_EQ(MLMultiArray({0, 4}, MLMultiArrayDataType::float32).toFloats().size(), 0u);
    EXPECT_EQ(MLMultiArray({}, MLMultiArrayDataType::float32).count(), 1);
}
