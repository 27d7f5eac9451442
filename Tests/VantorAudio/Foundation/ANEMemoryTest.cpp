#include "VantorAudio/Foundation/ANEMemory.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vantor;
using namespace vantor::ANEMemoryUtils;
using testing::ElementsAre;

namespace {

/// Returns an array with the elements 0, 1, 2, …
MLMultiArray ascending(const MLMultiArray::Shape& shape) {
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
    // Rows of 100 elements are padded to 112, a multiple of 16.
    EXPECT_THAT(calculateOptimalStrides({1, 3, 100}), ElementsAre(3 * 112, 112, 1));
    EXPECT_THAT(calculateOptimalStrides({1, 1, 16}), ElementsAre(16, 16, 1));
    EXPECT_THAT(calculateOptimalStrides({7}), ElementsAre(1));
    const auto address = reinterpret_cast<std::uintptr_t>(ascending({1, 3, 100}).dataPointer());
    EXPECT_EQ(address % 64, 0u) << "the memory is aligned";
    for (const MLMultiArray::Shape& shape : {MLMultiArray::Shape{-1, 2}, {INT64_MAX / 2, 64}, {INT64_MAX}})
        EXPECT_EQ(failure([&] { createAlignedArray(shape, MLMultiArrayDataType::float32); }),
                  ANEMemoryError::Case::invalidShape);
}

TEST(ANEMemory, ConvertsPaddedRowsToHalfPrecision) {
    const MLMultiArray array = ascending({1, 3, 100});
    const MLMultiArray halves = convertToFloat16(array);
    for (const std::int64_t row : {0, 1, 2})
        for (const std::int64_t column : {0, 99})
            EXPECT_EQ((halves[{0, row, column}]), (array[{0, row, column}]));
    EXPECT_EQ(failure([&] { convertToFloat16(halves); }), ANEMemoryError::Case::unsupportedDataType);
}

TEST(ANEMemory, CopiesElementsAcrossTheGapsBetweenRows) {
    const MLMultiArray array = createAlignedArray({3, 2}, MLMultiArrayDataType::float32);
    array.fill(-1);
    optimizedCopy(std::vector{1.0f, 2.0f, 3.0f}, array, /*offset=*/1);
    EXPECT_THAT(array.toFloats(), ElementsAre(-1, 1, 2, 3, -1, -1));
    optimizedCopy(std::vector{4.0f, 5.0f, 6.0f}, array, /*offset=*/4, /*pad=*/true); // the 6 doesn't fit
    optimizedCopy(std::vector{7.0f}, array, /*offset=*/2, /*pad=*/true);
    EXPECT_THAT(array.toFloats(), ElementsAre(-1, 1, 7, 0, 0, 0)) << "the elements after the 7 become 0";
    EXPECT_EQ(failure([&] { optimizedCopy(std::vector{8.0f}, array, /*offset=*/7); }),
              ANEMemoryError::Case::invalidArrayBounds);
}

TEST(ANEMemory, ViewsShareAndKeepTheMemory) {
    const MLMultiArray view = [] {
        const MLMultiArray source = ascending({128});
        EXPECT_EQ(failure([&] { createZeroCopyView(source, /*offset=*/50, {100}); }),
                  ANEMemoryError::Case::invalidArrayBounds);
        return createZeroCopyView(source, /*offset=*/32, {2, 16});
    }();
    EXPECT_EQ((view[{1, 3}]), 32 + 16 + 3);
}

TEST(ANEMemoryOptimizer, ReusesBuffersOfTheSameKind) {
    ANEMemoryOptimizer optimizer;
    const auto type = MLMultiArrayDataType::float32;
    const MLMultiArray first = optimizer.getPooledBuffer("audio", {1, 10}, type);
    first.fill(3);
    EXPECT_EQ(optimizer.getPooledBuffer("audio", {1, 10}, type)[0], 3);
    EXPECT_EQ(optimizer.getPooledBuffer("audio", {1, 11}, type)[0], 0); // replaces `first` in the pool
    optimizer.initializePooledBuffer("audio", {1, 11}, type);
    EXPECT_EQ(first[0], 3) << "an array that is no longer in the pool still belongs to its caller";
}

TEST(ZeroCopyFeatureProvider, ChainsModels) {
    const ZeroCopyFeatureProvider source({{"output", ascending({2})}});
    EXPECT_EQ(ZeroCopyFeatureProvider::chain(source, "missing", "input"), nullptr);
    const auto next = ZeroCopyFeatureProvider::chain(source, "output", "input", {{"state", ascending({1})}});
    EXPECT_THAT(next->featureNames(), ElementsAre("input", "state"));
    EXPECT_EQ(next->multiArray("input")->dataPointer(), source.multiArray("output")->dataPointer());
    const std::vector<MLMultiArray> waveforms(3, ascending({1})), masks(2, ascending({1}));
    EXPECT_EQ(ZeroCopyFeatureProvider::batchProvider(waveforms, masks).size(), 2u);
}
