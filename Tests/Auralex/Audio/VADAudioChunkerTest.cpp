#include "Auralex/Audio/VADAudioChunker.h"

#include "Auralex/Models/WhisperError.h"
#include "Tests/Auralex/LogRecorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace auralex;
using testing::ElementsAre;
using testing::Pair;

namespace {

constexpr std::int64_t second = 16'000; // in samples

std::vector<float> loud(std::int64_t length) { return std::vector<float>(length, 0.5f); }

/// Returns where each chunk begins and ends, in samples. A chunk has at most 30 s. `clips` has the start and
/// end, in seconds, of each part to be cut into chunks. A part, or what remains of it after the last cut, is
/// left out if it has at most `maxIgnoredSamples`.
std::vector<std::pair<std::int64_t, std::int64_t>> chunks(const std::vector<float>& samples,
                                                          std::vector<float> clips = {},
                                                          std::int64_t maxIgnoredSamples = second) {
    std::vector<std::pair<std::int64_t, std::int64_t>> ranges;
    for (const auto& chunk : VADAudioChunker(maxIgnoredSamples)
                                 .chunkAll(samples, 30 * second, DecodingOptions{.clipTimestamps = clips})) {
        EXPECT_EQ(chunk.audioSamples.data(), samples.data() + chunk.seekOffsetIndex) << "copied";
        ranges.emplace_back(chunk.seekOffsetIndex, chunk.seekOffsetIndex + std::ssize(chunk.audioSamples));
    }
    return ranges;
}

} // namespace

TEST(VADAudioChunkerTest, CutsInTheMiddleOfTheLongestSilence) {
    auto samples = loud(45 * second);
    EXPECT_THAT(chunks(samples), ElementsAre(Pair(0, 30 * second), Pair(30 * second, 45 * second)));
    const auto silence = [&](int from, int to) {
        std::fill(samples.begin() + from * second, samples.begin() + to * second, 0.0f);
    };
    silence(1, 12); // has no effect, because it is in the first half of the chunk
    silence(25, 27);
    EXPECT_THAT(chunks(samples), ElementsAre(Pair(0, 26 * second), Pair(26 * second, 45 * second)));
}

TEST(VADAudioChunkerTest, DropsAShortRemainder) {
    EXPECT_THAT(chunks(loud(30 * second)), ElementsAre(Pair(0, 30 * second)));
    EXPECT_THAT(chunks(loud(100)), ElementsAre(Pair(0, 100))) << "this isn't a remainder";
    EXPECT_THAT(chunks(loud(31 * second)), ElementsAre(Pair(0, 30 * second)));
    EXPECT_THAT(chunks(loud(31 * second + 1)),
                ElementsAre(Pair(0, 30 * second), Pair(30 * second, 31 * second + 1)));
    EXPECT_THAT(chunks(loud(45 * second), /*clips=*/{}, /*maxIgnoredSamples=*/15 * second),
                ElementsAre(Pair(0, 30 * second)));
}

TEST(VADAudioChunkerTest, LimitsClipsToTheAudio) {
    const auto samples = loud(40 * second);
    EXPECT_THAT(chunks(samples, {10}), ElementsAre(Pair(10 * second, 40 * second)));
    EXPECT_THAT(chunks(samples, {1, 2, 3, 5, 38, 1000}),
                ElementsAre(Pair(3 * second, 5 * second), Pair(38 * second, 40 * second)))
        << "without the clip of only one second";
    // A clip must begin within the audio.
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
    const std::exception_ptr success,
        failure = std::make_exception_ptr(WhisperError(WhisperError::Case::decodingFailed, "No luck"));
    const std::vector<float> samples(1);
    const LogRecorder log;
    const auto moved = AudioChunking::updateSeekOffsetsForResults(
        {{{result()}, success}, {{}, failure}, {{result(), result()}, success}},
        {AudioChunk(0, samples), AudioChunk(10 * second, samples), AudioChunk(30 * second, samples)});
    ASSERT_EQ(moved.size(), 1 + 2);
    EXPECT_TRUE(log.has("Error transcribing chunk 1: No luck"));
    EXPECT_EQ(moved.front()->seekTime.get(), 0);
    EXPECT_EQ(moved.back()->seekTime.get(), 30);
    const TranscriptionSegment segment = moved.back()->segments.get().front();
    EXPECT_EQ(segment.seek, 30 * second + 100);
    EXPECT_EQ(segment.start, 30 + 1);
    EXPECT_EQ(segment.words->front().end, 30 + 1.5f);
}
