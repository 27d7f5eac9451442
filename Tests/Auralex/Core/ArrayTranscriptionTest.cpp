#include "Tests/Auralex/Core/CountingEngine.h"
#include "Tests/Auralex/LogRecorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <mutex>
#include <set>

using namespace auralex;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<float> seconds(double count) {
    return std::vector<float>(static_cast<std::size_t>(count * second));
}

/// Collects the start and seek of every segment that is reported.
struct Reports {
    std::mutex mutex;
    std::set<std::pair<float, std::int64_t>> all;
    SegmentDiscoveryCallback callback() {
        return [this](const std::vector<TranscriptionSegment>& segments) {
            std::lock_guard lock(mutex);
            for (const auto& segment : segments) {
                EXPECT_EQ(segment.words->front().start, segment.start);
                all.emplace(segment.start, segment.seek);
            }
        };
    }
};

const DecodingOptions chunking{.chunkingStrategy = ChunkingStrategy::vad};

} // namespace

TEST(ArrayTranscriptionTest, CutsOnlyIfRequestedAndLongerThanAWindow) {
    CountingEngine engine;
    const std::vector<float> window = seconds(30), longer = seconds(45);
    EXPECT_THAT(texts(engine.transcribe(window, chunking)), ElementsAre("30"));
    EXPECT_THAT(texts(engine.transcribe(longer)), ElementsAre("45"));
    EXPECT_THAT(texts(engine.transcribe(longer, DecodingOptions{.chunkingStrategy = ChunkingStrategy::none})),
                ElementsAre("45"));
    EXPECT_EQ(engine.transcribe(longer, chunking).size(), 2u);

    DecodingOptions clips = chunking;
    clips.clipTimestamps = {10, 40};
    EXPECT_THAT(texts(engine.transcribe(longer, clips)), ElementsAre("30"));
    clips.clipTimestamps = {10, 10.5f};
    EXPECT_THAT(engine.transcribe(longer, clips), IsEmpty());
}

TEST(ArrayTranscriptionTest, OnlyReportedSegmentsIncludeTheOffset) {
    CountingEngine engine;
    Reports own, argument;
    engine.segmentDiscoveryCallback.set(own.callback());
    const auto results = engine.transcribeAtOffset(seconds(3), second, {}, {}, argument.callback());
    EXPECT_THAT(argument.all, ElementsAre(std::pair(2.0f, second)));
    EXPECT_THAT(own.all, IsEmpty());
    EXPECT_EQ(results[0]->segments.get()[0].start, 1);
    EXPECT_EQ(results[0]->segments.get()[0].seek, 0);

    engine.transcribeAtOffset(seconds(3), -second);
    EXPECT_THAT(own.all, ElementsAre(std::pair(1.0f, 0)));
}

TEST(ArrayTranscriptionTest, AddsThePositionOfEachChunkToItsSegments) {
    CountingEngine engine;
    std::vector<float> samples(45 * second, 0.5f);
    std::fill_n(samples.begin() + 20 * second, 2 * second, 0.0f); // so the cut is at 21 s
    Reports own, argument;
    engine.segmentDiscoveryCallback.set(own.callback());
    const auto results = engine.transcribeAtOffset(samples, 10 * second, chunking, {}, argument.callback());
    EXPECT_THAT(texts(results), ElementsAre("21", "24"));
    EXPECT_EQ(results[0]->seekTime.get(), 0);
    EXPECT_EQ(results[1]->seekTime.get(), 21);
    EXPECT_EQ(results[1]->segments.get()[0].start, 22);
    EXPECT_EQ(results[1]->segments.get()[0].seek, 21 * second);
    EXPECT_THAT(own.all, ElementsAre(std::pair(11.0f, 10 * second), std::pair(32.0f, 31 * second)));
    EXPECT_THAT(argument.all, IsEmpty());
}

TEST(ArrayTranscriptionTest, ThrowsOnlyIfAllChunksFail) {
    CountingEngine engine;
    std::vector<float> samples = seconds(75);
    samples[45 * second] = fault;
    EXPECT_THAT(texts(engine.transcribe(samples, chunking)), ElementsAre("22", "18", "11"));
    for (std::int64_t at = 5; at < 75; at += 5) samples[at * second] = fault;
    EXPECT_EQ(errorOf([&] { engine.transcribe(samples, chunking); }), "fault at 5");
}

TEST(ArrayTranscriptionTest, RetriesFailedChunksOneByOne) {
    CountingEngine engine;
    std::vector<float> samples = seconds(75);
    for (const int at : {5, 45}) samples[at * second] = fault;
    engine.faults = 2;
    std::mutex mutex;
    std::vector<std::int64_t> ids;
    Reports reports;
    engine.segmentDiscoveryCallback.set(reports.callback());
    const auto results = engine.transcribe(samples, chunking, [&](const TranscriptionProgress& progress) {
        std::lock_guard lock(mutex);
        ids.push_back(progress.windowId);
        return std::nullopt;
    });
    EXPECT_THAT(texts(results), ElementsAre("22", "18", "22", "11"));
    EXPECT_THAT(ids, testing::UnorderedElementsAre(0, 1, 2, 3));
    EXPECT_EQ(reports.all.size(), 4u) << "each where it stands";

    engine.faults = 3;
    LogRecorder log(Logging::LogLevel::error);
    EXPECT_THAT(texts(engine.transcribe(samples, chunking)), testing::SizeIs(3));
    EXPECT_THAT(log.texts(), ElementsAre(testing::StartsWith("Error transcribing chunk ")));
}

TEST(ArrayTranscriptionTest, CancellationReachesTheCaller) {
    CountingEngine engine;
    engine.waits = true;
    const std::vector<float> samples = seconds(75);
    const platform::Task<> task([&] { engine.transcribe(samples, chunking); });
    while (engine.running < 2) std::this_thread::yield();
    task.cancel();
    EXPECT_THROW(task.value(), platform::CancellationError);
}

TEST(ArrayTranscriptionTest, ReturnsTheResultsOfABatchInOrder) {
    CountingEngine engine;
    std::vector<std::vector<float>> samples;
    for (int i = 0; i < 5; ++i) samples.push_back(seconds(5 - i));
    for (int i = 0; i < 5; ++i) samples[i][0] = 5.0f - i; // the first takes longest
    samples[2][100] = fault;
    const Auralex::AudioArrays arrays(samples.begin(), samples.end());
    std::mutex mutex;
    std::set<std::int64_t> windowIds;
    const TranscriptionCallback callback = [&](const TranscriptionProgress& progress) {
        std::lock_guard lock(mutex);
        windowIds.insert(progress.windowId);
        return std::nullopt;
    };

    std::vector<std::optional<DecodingOptions>> options(5, DecodingOptions{.concurrentWorkerCount = 1});
    options[3]->concurrentWorkerCount = engine.requiredAtOnce = 2;
    const auto outcomes = engine.transcribeWithOptions(arrays, options, std::nullopt, callback);
    EXPECT_EQ(engine.maxRunning, 2);
    EXPECT_THAT(windowIds, ElementsAre(0, 1, 3, 4));
    ASSERT_EQ(outcomes.size(), 5u);
    EXPECT_THAT(texts(outcomes[1].get()), ElementsAre("4"));
    EXPECT_EQ(errorOf([&] { outcomes[2].get(); }), "fault at 0");

    engine.requiredAtOnce = 4;
    const auto results = engine.transcribe(arrays);
    EXPECT_GE(engine.maxRunning, 4) << "without a limit a few a core run at once";
    ASSERT_EQ(results.size(), 5u);
    EXPECT_FALSE(results[2]);
    EXPECT_THAT(texts(*results[4]), ElementsAre("1"));
    EXPECT_THAT(engine.transcribe(Auralex::AudioArrays()), IsEmpty());

    const auto few = engine.transcribeWithOptions({arrays[0], arrays[1]}, {{}, {}, {}});
    ASSERT_EQ(few.size(), 1u);
    EXPECT_EQ(errorOf([&] { few[0].get(); }),
              "The number of audio arrays and decoding options must be balanced.");
    EXPECT_EQ(errorOf([&] {
                  engine.transcribeWithOptions({arrays[0]}, {{}}, {{0, 0}}).at(0).get();
              }),
              "The number of audio arrays and seek offset indexes must be balanced.");
}
