#include "VantorAudio/Foundation/ANEMemory.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

using namespace vantor;
using namespace vantor::ANEMemoryUtils;
using testing::ElementsAre;

namespace {

MLMultiArray counted(const MLMultiArray::Shape& shape) {
    const MLMultiArray array = createAlignedArray(shape, MLMultiArrayDataType::float32);
    for (std::int64_t i = 0; i < array.count(); ++i) array.set(i, double(i));
    return array;
}

template<class Operation>
std::optional<ANEMemoryError::Case> failure(const Operation& operation) {
    try {
        operation();
    } catch (const ANEMemoryError& error) {
        return error.kind;
    }
    return std::nullopt;
}

} // namespace

TEST(ANEMemory, RowsArePadded) {
    EXPECT_THAT(calculateOptimalStrides({1, 3, 100}), ElementsAre(336, 112, 1));
    EXPECT_THAT(calculateOptimalStrides({1, 1, 16}), ElementsAre(16, 16, 1));
    EXPECT_THAT(calculateOptimalStrides({7}), ElementsAre(1));
    const auto address = reinterpret_cast<std::uintptr_t>(counted({1, 3, 100}).dataPointer());
    EXPECT_EQ(address % 64, 0u);
    for (const MLMultiArray::Shape& shape : {MLMultiArray::Shape{-1, 2}, {INT64_MAX / 2, 64}, {INT64_MAX}})
        EXPECT_EQ(failure([&] { createAlignedArray(shape, MLMultiArrayDataType::float32); }),
                  ANEMemoryError::Case::invalidShape);
}

TEST(ANEMemory, ConvertsPaddedRowsToHalfPrecision) {
    const MLMultiArray array = counted({1, 3, 100});
    const MLMultiArray halves = convertToFloat16(array);
    for (const std::int64_t row : {0, 1, 2})
        for (const std::int64_t column : {0, 99})
            EXPECT_EQ((halves[{0, row, column}]), (array[{0, row, column}]));
    EXPECT_EQ(failure([&] { convertToFloat16(halves); }), ANEMemoryError::Case::unsupportedDataType);
}

TEST(ANEMemory, CopiesElementsRegardlessOfPadding) {
    std::vector<float> values(10);
    std::iota(values.begin(), values.end(), 1);
    const MLMultiArray array = createAlignedArray({4, 5}, MLMultiArrayDataType::float32);
    array.fill(-1);
    optimizedCopy(values, array, 3);
    EXPECT_THAT(array.toFloats(),
                ElementsAre(-1, -1, -1, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, -1, -1, -1, -1, -1, -1, -1));
    optimizedCopy(values, array, 15, true);
    optimizedCopy(std::span(values).first(1), array, 12, true);
    EXPECT_EQ(array[12], 1);
    EXPECT_EQ(array[19], 0);
    EXPECT_EQ(failure([&] { optimizedCopy(values, array, 21); }), ANEMemoryError::Case::invalidArrayBounds);
}

TEST(ANEMemory, ViewsShareAndKeepTheMemory) {
    const MLMultiArray view = [] {
        const MLMultiArray source = counted({128});
        EXPECT_EQ(failure([&] { createZeroCopyView(source, 50, {100}); }),
                  ANEMemoryError::Case::invalidArrayBounds);
        return createZeroCopyView(source, 32, {2, 16});
    }();
    EXPECT_EQ((view[{1, 3}]), 51);
}

TEST(ANEMemoryOptimizer, ReusesBuffersOfTheSameKind) {
    ANEMemoryOptimizer optimizer;
    const auto type = MLMultiArrayDataType::float32;
    const MLMultiArray first = optimizer.getPooledBuffer("audio", {1, 10}, type);
    first.fill(3);
    EXPECT_EQ(optimizer.getPooledBuffer("audio", {1, 10}, type)[0], 3);
    EXPECT_EQ(optimizer.getPooledBuffer("audio", {1, 11}, type)[0], 0);
    optimizer.initializePooledBuffer("audio", {1, 11}, type);
    EXPECT_EQ(first[0], 3);
}

TEST(ZeroCopyFeatureProvider, ChainsModels) {
    const ZeroCopyFeatureProvider source({{"output", counted({2})}});
    EXPECT_EQ(ZeroCopyFeatureProvider::chain(source, "missing", "input"), nullptr);
    const auto next = ZeroCopyFeatureProvider::chain(source, "output", "input", {{"state", counted({1})}});
    EXPECT_THAT(next->featureNames(), ElementsAre("input", "state"));
    EXPECT_EQ(next->multiArray("input")->dataPointer(), source.multiArray("output")->dataPointer());
    const std::vector<MLMultiArray> three(3, counted({1}));
    EXPECT_EQ(ZeroCopyFeatureProvider::batchProvider(three, std::span(three).first(2)).size(), 2u);
}
