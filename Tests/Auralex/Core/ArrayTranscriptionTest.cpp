#include "Tests/Auralex/Core/FakeEngine.h"
#include "Tests/Auralex/LogRecorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <mutex>
#include <set>

using namespace auralex;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

std::vector<float> silence(int seconds) { return std::vector<float>(seconds * second); }

/// Returns 60 s of sound that is cut at 20 s and 45 s, because there are short silences.
std::vector<float> soundOfThreeChunks() {
    std::vector<float> samples(60 * second, 0.5f);
    for (const int cut : {20, 45}) std::fill_n(samples.begin() + (cut - 1) * second, 2 * second, 0.0f);
    return samples;
}

/// A callback that collects segments: the start in seconds, and the window's first sample.
struct SegmentCollector {
    std::mutex mutex;
    std::set<std::pair<float, std::int64_t>> segments;
    SegmentDiscoveryCallback callback() {
        return [this](const std::vector<TranscriptionSegment>& segments) {
            std::lock_guard lock(mutex);
            for (const auto& segment : segments) {
                EXPECT_EQ(segment.words->front().start, segment.start);
                this->segments.emplace(segment.start, segment.seek);
            }
        };
    }
};

const DecodingOptions chunking{.chunkingStrategy = ChunkingStrategy::vad};

} // namespace

TEST(ArrayTranscriptionTest, CutsOnlyIfRequestedAndLongerThanAWindow) {
    FakeEngine engine;
    const std::vector<float> window = silence(30), longer = silence(45);
    EXPECT_THAT(texts(engine.transcribe(window, chunking)), ElementsAre("30 s"));
    EXPECT_THAT(texts(engine.transcribe(longer)), ElementsAre("45 s"));
    EXPECT_THAT(texts(engine.transcribe(longer, DecodingOptions{.chunkingStrategy = ChunkingStrategy::none})),
                ElementsAre("45 s"));
    EXPECT_EQ(engine.transcribe(longer, chunking).size(), 2u);

    DecodingOptions clips = chunking;
    clips.clipTimestamps = {10, 40};
    EXPECT_THAT(texts(engine.transcribe(longer, clips)), ElementsAre("30 s"));
    clips.clipTimestamps = {10, 10.5f};
    EXPECT_THAT(engine.transcribe(longer, clips), IsEmpty()) << "less than a second is ignored";
}

// A caller that transcribes a long recording in pieces passes the position of each piece as an offset.
TEST(ArrayTranscriptionTest, OnlyReportedSegmentsIncludeTheOffset) {
    FakeEngine engine;
    SegmentCollector enginesCallback, callersCallback;
    engine.segmentDiscoveryCallback.set(enginesCallback.callback());
    const auto results = engine.transcribeAtOffset(silence(3), /*audioArrayOffset=*/10 * second, {}, {},
                                                   callersCallback.callback());
    EXPECT_THAT(callersCallback.segments, ElementsAre(Pair(10 + segmentStart, /*seek=*/10 * second)));
    EXPECT_THAT(enginesCallback.segments, IsEmpty()) << "the caller's callback replaces the engine's";
    EXPECT_EQ(results[0]->segments.get()[0].start, segmentStart);
    EXPECT_EQ(results[0]->segments.get()[0].seek, 0);

    engine.transcribeAtOffset(silence(3), /*audioArrayOffset=*/-second); // counts as 0
    EXPECT_THAT(enginesCallback.segments, ElementsAre(Pair(segmentStart, /*seek=*/0)));
}

TEST(ArrayTranscriptionTest, AddsThePositionOfEachChunkToItsSegments) {
    FakeEngine engine;
    SegmentCollector enginesCallback, callersCallback;
    engine.segmentDiscoveryCallback.set(enginesCallback.callback());
    const auto results = engine.transcribeAtOffset(soundOfThreeChunks(), /*audioArrayOffset=*/100 * second,
                                                   chunking, {}, callersCallback.callback());
    EXPECT_THAT(texts(results), ElementsAre("20 s", "25 s", "15 s"));
    EXPECT_EQ(results[0]->seekTime.get(), 0);
    EXPECT_EQ(results[1]->seekTime.get(), 20);
    EXPECT_EQ(results[1]->segments.get()[0].start, 20 + segmentStart);
    EXPECT_EQ(results[1]->segments.get()[0].seek, 20 * second);
    EXPECT_THAT(enginesCallback.segments, ElementsAre(Pair(100 + segmentStart, /*seek=*/100 * second),
                                                      Pair(120 + segmentStart, /*seek=*/120 * second),
                                                      Pair(145 + segmentStart, /*seek=*/145 * second)))
        << "unlike the results, these include the offset of the whole array";
    EXPECT_THAT(callersCallback.segments, IsEmpty())
        << "segments of chunks are reported only to the engine's callback";
}

TEST(ArrayTranscriptionTest, ThrowsOnlyIfAllChunksFail) {
    FakeEngine engine;
    std::vector<float> samples = soundOfThreeChunks();
    samples[30 * second] = failureMark;
    EXPECT_THAT(texts(engine.transcribe(samples, chunking)), ElementsAre("20 s", "15 s"));
    for (const int at : {5, 50}) samples[at * second] = failureMark;
    EXPECT_EQ(errorOf([&] { engine.transcribe(samples, chunking); }), "failure at 5 s");
}

TEST(ArrayTranscriptionTest, RetriesFailedChunksOneByOne) {
    FakeEngine engine;
    std::vector<float> samples = soundOfThreeChunks();
    for (const int at : {5, 50}) samples[at * second] = failureMark; // in the first and the last chunk
    engine.failuresLeft = 2;                                         // each of them fails only once
    engine.delayPerSecond = 0.005; // if both were tried again at once, they would overlap
    std::mutex mutex;
    std::vector<std::pair<std::int64_t, int>> running; // a chunk's index, and how many run when it succeeds
    SegmentCollector reported;
    engine.segmentDiscoveryCallback.set(reported.callback());
    const auto results = engine.transcribe(samples, chunking, [&](const TranscriptionProgress& progress) {
        std::lock_guard lock(mutex);
        running.emplace_back(progress.windowId, engine.running);
        return std::nullopt;
    });
    EXPECT_THAT(texts(results), ElementsAre("20 s", "25 s", "15 s"));
    EXPECT_THAT(running, testing::UnorderedElementsAre(Pair(0, 1), Pair(1, testing::_), Pair(2, 1)));
    EXPECT_EQ(reported.segments.size(), 3u) << "one for each chunk, even after a retry";

    engine.failuresLeft = 3; // one chunk fails twice
    LogRecorder log(Logging::LogLevel::error);
    EXPECT_THAT(texts(engine.transcribe(samples, chunking)), testing::SizeIs(2));
    EXPECT_THAT(log.texts(), ElementsAre(testing::StartsWith("Error transcribing chunk ")));
}

TEST(ArrayTranscriptionTest, CancellationReachesTheCaller) {
    FakeEngine engine;
    engine.waitsForCancellation = true;
    const std::vector<float> samples = soundOfThreeChunks();
    const platform::Task<> task([&] { engine.transcribe(samples, chunking); });
    while (engine.running < 2) std::this_thread::yield();
    task.cancel();
    EXPECT_THROW(task.value(), platform::CancellationError);
}

TEST(ArrayTranscriptionTest, ReturnsTheResultsOfABatchInOrder) {
    FakeEngine engine;
    engine.delayPerSecond = 0.01; // the first array is the longest, so it is finished last
    std::vector<std::vector<float>> samples;
    for (const int seconds : {5, 4, 3, 2, 1}) samples.push_back(silence(seconds));
    samples[2][0] = failureMark;
    const Auralex::AudioArrays arrays(samples.begin(), samples.end());
    std::mutex mutex;
    std::set<std::int64_t> windowIds;
    const TranscriptionCallback callback = [&](const TranscriptionProgress& progress) {
        std::lock_guard lock(mutex);
        windowIds.insert(progress.windowId);
        return std::nullopt;
    };
    const auto outcomes = engine.transcribeWithResults(arrays, std::nullopt, callback);
    EXPECT_THAT(windowIds, ElementsAre(0, 1, 3, 4));
    ASSERT_EQ(outcomes.size(), 5u);
    EXPECT_THAT(texts(outcomes[1].get()), ElementsAre("4 s"));
    EXPECT_EQ(errorOf([&] { outcomes[2].get(); }), "failure at 0 s");

    const auto results = engine.transcribe(arrays);
    ASSERT_EQ(results.size(), 5u);
    EXPECT_FALSE(results[2]) << "this function returns nothing instead of the error";
    EXPECT_THAT(texts(*results[4]), ElementsAre("1 s"));
    EXPECT_THAT(engine.transcribe(Auralex::AudioArrays()), IsEmpty());
}

TEST(ArrayTranscriptionTest, TranscribesAsManyArraysAtOnceAsRequested) {
    FakeEngine engine;
    const std::vector<float> samples = silence(1);
    const Auralex::AudioArrays arrays(5, samples);
    std::vector<std::optional<DecodingOptions>> options(5, DecodingOptions{.concurrentWorkerCount = 1});
    options[3]->concurrentWorkerCount = 2;
    engine.awaitedTranscriptions = 2; // each transcription waits until two are running
    engine.delayPerSecond = 0.02;     // so that any further ones would run at the same time
    engine.transcribeWithOptions(arrays, options);
    EXPECT_EQ(engine.maxRunning, 2) << "the greatest number counts";

    engine.awaitedTranscriptions = 4;
    engine.transcribe(arrays);
    EXPECT_GE(engine.maxRunning, 4) << "without options, up to four run on each core";
}

TEST(ArrayTranscriptionTest, EachArrayNeedsItsOwnOptionsAndOffset) {
    FakeEngine engine;
    const std::vector<float> samples = silence(1);
    const std::optional<DecodingOptions> options;
    const auto tooManyOptions = engine.transcribeWithOptions({samples, samples}, {options, options, options});
    ASSERT_EQ(tooManyOptions.size(), 1u);
    EXPECT_EQ(errorOf([&] { tooManyOptions[0].get(); }),
              "The number of audio arrays and decoding options must be balanced.");
    const auto tooManyOffsets = engine.transcribeWithOptions({samples}, {options}, /*seekOffsets=*/{{0, 0}});
    EXPECT_EQ(errorOf([&] { tooManyOffsets.at(0).get(); }),
              "The number of audio arrays and seek offset indexes must be balanced.");
}
