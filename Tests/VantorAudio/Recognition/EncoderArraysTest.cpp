#include "VantorAudio/Foundation/ANEMemory.h"
#include "VantorAudio/Foundation/MLArrayCache.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/EncoderCacheManager.h"
#include "VantorAudio/Recognition/EncoderFrameView.h"
#include "VantorAudio/Recognition/LogitsArgmax.h"
#include "VantorAudio/Recognition/SpeechFrames.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace vantor;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr auto float32 = MLMultiArrayDataType::float32;

std::vector<float> frame(const EncoderFrameView& view, std::int64_t index) {
    std::vector<float> values(std::size_t(view.hiddenSize()));
    view.copyFrame(index, values.data());
    return values;
}

/// Returns why an ASRError was thrown; empty if none was.
std::string failure(const std::function<void()>& operation) {
    try {
        operation();
    } catch (const ASRError& error) {
        EXPECT_EQ(error.kind, ASRError::Case::processingFailed);
        return std::string(error.what()).substr(std::string("ASR processing failed: ").size());
    }
    return "";
}

} // namespace

TEST(SpeechFrames, ScalesSoundTo16BitRange) {
    // Invalid samples become 0. Others are clipped at 50, which is absurdly loud.
    constexpr int scale = 32'768, loudest = 50;
    EXPECT_THAT(SpeechFrames::waveform(std::vector{0.5f, NAN, -1.0f, INFINITY, 1e30f}).toFloats(),
                ElementsAre(scale / 2, 0, -scale, 0, loudest * scale));
}

TEST(LogitsArgmax, RejectsScoresIfEveryFrameContainsNaN) {
    // Only the first two of three frames count.
    const auto check = [](const std::vector<float>& scores) {
        return failure([&] {
            LogitsArgmax::throwIfAllNaN(MLMultiArray::ofFloats({1, 3, 2}, scores), /*frames=*/2, "Encoder");
        });
    };
    EXPECT_EQ(check({1, NAN, /**/ NAN, NAN, /**/ 1, 2}), "Encoder returned NaN for 2 of 2 frames");
    EXPECT_EQ(check({1, NAN, /**/ -INFINITY, 2, /**/ NAN, NAN}), "");
}

TEST(EncoderFrameView, ReadsEitherLayout) {
    const MLMultiArray hiddenFirst = MLMultiArray::ofFloats({1, 2, 3}, {1, 2, 3, 10, 20, 30});
    const MLMultiArray timeFirst = ANEMemoryUtils::createAlignedArray({1, 3, 2}, float32);
    timeFirst.copyFrom(MLMultiArray::ofFloats({1, 3, 2}, {1, 10, 2, 20, 3, 30}));
    for (const MLMultiArray& output : {hiddenFirst, timeFirst}) {
        const EncoderFrameView view(output, /*validLength=*/9, /*expectedHiddenSize=*/2);
        EXPECT_EQ(view.count(), 3) << "the array has no more";
        EXPECT_THAT(frame(view, 2), ElementsAre(3, 30));
        std::vector<float> spread(4, -1);
        view.copyFrame(1, spread.data(), /*destinationStride=*/2);
        EXPECT_THAT(spread, ElementsAre(2, -1, 20, -1));
        EXPECT_EQ(failure([&] { frame(view, 3); }), "Encoder frame index out of range: 3");
        EXPECT_EQ(failure([&] { frame(view, -1); }), "Encoder frame index out of range: -1");
    }
    // If either layout is possible, the frames are the columns.
    const MLMultiArray square = MLMultiArray::ofFloats({1, 2, 2}, {1, 2, 3, 4});
    EXPECT_THAT(frame({square, 2, 2}, 0), ElementsAre(1, 3));
}

TEST(EncoderFrameView, RejectsUnsupportedArrays) {
    using Shape = MLMultiArray::Shape;
    const auto tryArray = [](const MLMultiArray& array, std::int64_t validLength = 3) {
        return failure([&] { EncoderFrameView(array, validLength, /*expectedHiddenSize=*/4); });
    };
    const auto tryShape = [&](const Shape& shape) { return tryArray({shape, float32}); };
    EXPECT_EQ(tryShape({1, 188}), "Invalid encoder output shape: [1, 188]");
    EXPECT_EQ(tryShape({2, 4, 3}), "Unsupported batch dimension: 2");
    EXPECT_EQ(tryShape({1, 5, 3}), "Encoder hidden size mismatch: [1, 5, 3], expected 4");
    EXPECT_EQ(tryArray({{1, 4, 3}, float32}, /*validLength=*/0), "Encoder output has no frames");
    constexpr auto float16 = MLMultiArrayDataType::float16;
    EXPECT_EQ(tryArray({{1, 4, 3}, float16}),
              "Unsupported encoder output type: " + std::to_string(int(float16)));

    // Arrays with other strides: the distances between neighbouring elements in each dimension.
    const MLMultiArray memory({12}, float32);
    EXPECT_EQ(tryArray({memory.memory(), {1, 4, 3}, float32, {12, 0, 1}}), "Invalid hidden stride: 0");
    const std::shared_ptr<void> endOfFirstRow(memory.memory(), memory.data<float>() + 2);
    EXPECT_EQ(tryArray({endOfFirstRow, {1, 4, 3}, float32, {12, 3, -1}}),
              "Negative encoder output strides: [12, 3, -1]");
}

TEST(EncoderCacheManager, StartsFromZeroAndExtractsTheModelsOutput) {
    const auto caches =
        EncoderCacheManager::createInitialCaches({.channelShape = {1, 2}, .timeShape = {3}, .lenShape = {1}});
    EXPECT_THAT(caches.channel.toFloats(), ElementsAre(0, 0));
    EXPECT_EQ(caches.time.dataType(), float32);
    EXPECT_EQ(caches.len.dataType(), MLMultiArrayDataType::int32);
    // "time" is a number instead of an array, and "len" is missing.
    const platform::MLDictionaryFeatureProvider output(
        {{"channel", caches.channel}, {"time", platform::MLFeatureValue(std::int64_t(3))}});
    const auto next = EncoderCacheManager::extractCachesFromOutput(output, "channel", "time", "len");
    EXPECT_EQ(next.channel->dataPointer(), caches.channel.dataPointer());
    EXPECT_FALSE(next.time || next.len);
}

TEST(LogitsArgmax, ReadsRowsWhateverTheirLayout) {
    const MLMultiArray dense =
        MLMultiArray::ofFloats({1, 3, 4}, {1, 9, 9, 2, /**/ 5, 1, 2, 3, /**/ -4, -3, -2, -1});
    const MLMultiArray padded = ANEMemoryUtils::createAlignedArray(dense.shape(), float32);
    padded.fill(0);
    padded.copyFrom(dense);
    // Half-precision rows, of which the last ends with the memory: nothing past it may be read.
    const MLMultiArray block({2 * 16 + 4}, MLMultiArrayDataType::float16);
    const MLMultiArray halves(block.memory(), dense.shape(), MLMultiArrayDataType::float16, {48, 16, 1});
    halves.copyFrom(dense);
    for (const MLMultiArray& logits : {dense, padded, halves}) {
        EXPECT_THAT(LogitsArgmax::argmaxPerFrame(logits, 3), ElementsAre(1, 0, 3)); // the best columns
        EXPECT_THAT(LogitsArgmax::argmaxPerFrame(logits, 0), IsEmpty());
        EXPECT_THAT(LogitsArgmax::leadingRows(logits, 9).back(), ElementsAre(-4, -3, -2, -1));
        EXPECT_THAT(LogitsArgmax::leadingRows(logits, 1), ElementsAre(ElementsAre(1, 9, 9, 2)));
    }
}

TEST(MLArrayCache, ReusesArrays) {
    MLArrayCache cache;
    const MLMultiArray::Shape shape{1, 4};
    MLMultiArray array = cache.getArray(shape, float32);
    EXPECT_EQ(array[0], 0);
    array.fill(7);
    cache.returnArray(std::move(array));
    EXPECT_EQ(cache.getArray({1, 5}, float32)[0], 0);
    EXPECT_EQ(cache.getArray(shape, MLMultiArrayDataType::int32)[0], 0);
    EXPECT_EQ(cache.getArray(shape, float32)[0], 7);
    EXPECT_EQ(cache.getArray(shape, float32)[0], 0) << "nobody has returned the old array again";
}

TEST(MLArrayCache, KeepsAtMostAHundredArrays) {
    // Puts 120 arrays of this shape into the cache, and returns how many of them it has kept.
    const auto keptCount = [](MLArrayCache& cache, const MLMultiArray::Shape& shape) {
        for (int i = 0; i < 120; ++i) {
            MLMultiArray array(shape, float32);
            array.fill(1);
            cache.returnArray(std::move(array));
        }
        int count = 0;
        while (cache.getArray(shape, float32)[0] == 1) ++count; // new arrays contain zeros
        return count;
    };
    MLArrayCache cache;
    EXPECT_EQ(keptCount(cache, {1}), 100);
    cache.prewarm({{{2}, float32}, {{3}, float32}}); // now three shapes share the room
    EXPECT_EQ(keptCount(cache, {1}), 100 / 3);
    cache.clear();
    EXPECT_EQ(keptCount(cache, {4}), 100);
}
