#include "Auralex/Audio/VADAudioChunker.h"

#include "Auralex/Models/WhisperError.h"
#include "Tests/Auralex/LogRecorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace auralex;
using testing::ElementsAre;
using testing::Pair;

namespace {

std::vector<float> loud(std::size_t count) { return std::vector<float>(count, 0.5f); }

/// Returns the first sample and the end of each chunk.
std::vector<std::pair<std::int64_t, std::int64_t>> chunks(const std::vector<float>& samples,
                                                          std::vector<float> clips = {},
                                                          std::int64_t windowPadding = 16'000) {
    std::vector<std::pair<std::int64_t, std::int64_t>> ranges;
    for (const auto& chunk : VADAudioChunker(windowPadding)
                                 .chunkAll(samples, 480'000, DecodingOptions{.clipTimestamps = clips})) {
        EXPECT_EQ(chunk.audioSamples.data(), samples.data() + chunk.seekOffsetIndex) << "copied";
        ranges.emplace_back(chunk.seekOffsetIndex, chunk.seekOffsetIndex + std::ssize(chunk.audioSamples));
    }
    return ranges;
}

} // namespace

TEST(VADAudioChunkerTest, CutsInTheMiddleOfTheLongestSilence) {
    auto samples = loud(720'000);
    EXPECT_THAT(chunks(samples), ElementsAre(Pair(0, 480'000), Pair(480'000, 720'000)));
    std::fill(samples.begin() + 10'000, samples.begin() + 200'000, 0.0f); // the first half doesn't count
    std::fill(samples.begin() + 400'000, samples.begin() + 432'000, 0.0f);
    EXPECT_THAT(chunks(samples), ElementsAre(Pair(0, 416'000), Pair(416'000, 720'000)));
}

TEST(VADAudioChunkerTest, DropsARemainderNoLongerThanThePadding) {
    EXPECT_THAT(chunks(loud(480'000)), ElementsAre(Pair(0, 480'000)));
    EXPECT_THAT(chunks(loud(100)), ElementsAre(Pair(0, 100)));
    EXPECT_THAT(chunks(loud(496'000)), ElementsAre(Pair(0, 480'000)));
    EXPECT_THAT(chunks(loud(496'001)), ElementsAre(Pair(0, 480'000), Pair(480'000, 496'001)));
    EXPECT_THAT(chunks(loud(720'000), {}, 250'000), ElementsAre(Pair(0, 480'000)));
}

TEST(VADAudioChunkerTest, LimitsClipsToTheAudio) {
    const auto samples = loud(640'000);
    EXPECT_THAT(chunks(samples, {10}), ElementsAre(Pair(160'000, 640'000)));
    EXPECT_THAT(chunks(samples, {1, 2, 3, 5, 38, 1000}),
                ElementsAre(Pair(48'000, 80'000), Pair(608'000, 640'000)));
    EXPECT_THROW(chunks(samples, {50, 60}), WhisperError);
    EXPECT_THROW(chunks(samples, {-1, 60}), WhisperError);
}

TEST(VADAudioChunkerTest, ShiftsResultsToThePositionOfTheirChunk) {
    const auto result = [] {
        return std::make_shared<TranscriptionResult>(
            "Hello",
            std::vector{TranscriptionSegment{.seek = 100,
                                             .start = 1,
                                             .end = 2,
                                             .words = std::vector{WordTiming{.start = 1.25f, .end = 1.5f}}}},
            "en", TranscriptionTimings());
    };
    const std::vector<float> samples(1);
    const LogRecorder log;
    const auto moved = AudioChunking::updateSeekOffsetsForResults(
        {{{result()}, nullptr},
         {{}, std::make_exception_ptr(WhisperError(WhisperError::Case::decodingFailed, "No luck"))},
         {{result(), result()}, nullptr}},
        {AudioChunk(0, samples), AudioChunk(160'000, samples), AudioChunk(480'000, samples)});
    ASSERT_EQ(moved.size(), 3u);
    EXPECT_TRUE(log.has("Error transcribing chunk 1: No luck"));
    EXPECT_EQ(moved.front()->seekTime.get(), 0);
    EXPECT_EQ(moved.back()->seekTime.get(), 30);
    const TranscriptionSegment segment = moved.back()->segments.get().front();
    EXPECT_EQ(segment.seek, 480'100);
    EXPECT_EQ(segment.start, 31);
    EXPECT_EQ(segment.words->front().end, 31.5f);
}
