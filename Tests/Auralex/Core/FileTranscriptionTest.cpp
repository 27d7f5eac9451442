#include "Tests/Auralex/Core/CountingEngine.h"

#include "Tests/Support/Resources.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

using namespace auralex;
using platform::Path;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const Path speech = test::resources() / "speech-mini" / "speech";
const Path shortOne = speech / "en-three.wav", longOne = speech / "en-long.wav"; // 10 s and 45 s
const AudioInputOptions piecewise{.audioLoadingMode =
                                      AudioInputOptions::Incremental{.chunkDurationSeconds = 20}};

/// Records the reported states. `take` returns those since its last call.
class States {
public:
    explicit States(Auralex& engine) {
        engine.transcriptionStateCallback.set(
            [this](TranscriptionState state) { states_.emplace_back(description(state)); });
    }
    std::vector<std::string> take() { return std::exchange(states_, {}); }

private:
    std::vector<std::string> states_;
};

} // namespace

TEST(FileTranscriptionTest, ReportsTheStagesOfATranscription) {
    CountingEngine engine;
    States states(engine);
    EXPECT_THAT(texts(engine.transcribeFile(shortOne)), ElementsAre("10"));
    EXPECT_THAT(states.take(), ElementsAre("Converting Audio", "Transcribing", "Finished"));
    EXPECT_GT(engine.currentTimings().audioLoading, 0);

    EXPECT_EQ(errorOf([&] { engine.transcribeFile(speech / "none.wav"); }),
              "Resource path does not exist " + (speech / "none.wav").string());
    EXPECT_THAT(states.take(), ElementsAre("Converting Audio"));

    engine.fails = true;
    EXPECT_EQ(errorOf([&] { engine.transcribeFile(shortOne); }), "told to fail");
    EXPECT_THAT(states.take(), ElementsAre("Converting Audio", "Transcribing", "Finished"));
}

TEST(FileTranscriptionTest, PiecesKeepTheirExactPositions) {
    CountingEngine engine;
    States states(engine);
    std::set<std::int64_t> reported;
    engine.segmentDiscoveryCallback.set([&](const auto& segments) { reported.insert(segments.at(0).seek); });
    engine.audioInputOptions = piecewise;
    const auto results = engine.transcribeFile(longOne);
    EXPECT_THAT(states.take(), ElementsAre("Transcribing", "Finished"));
    ASSERT_GT(results.size(), 1u);
    std::set<std::int64_t> seeks;
    for (const auto& result : results) {
        const TranscriptionSegment segment = result->segments.get()[0];
        seeks.insert(segment.seek);
        EXPECT_EQ(result->seekTime.get(), static_cast<float>(segment.seek) / second);
        EXPECT_EQ(segment.start, *result->seekTime.get() + 1);
    }
    EXPECT_EQ(seeks.size(), results.size());
    EXPECT_EQ(seeks, reported);
}

TEST(FileTranscriptionTest, StopsReadingAfterAFailedPiece) {
    CountingEngine engine;
    States states(engine);
    engine.fails = true;
    EXPECT_EQ(errorOf([&] { engine.transcribeFile(longOne, piecewise); }), "told to fail");
    EXPECT_THAT(states.take(), ElementsAre("Transcribing", "Finished"));
    platform::waitForAllTasks(); // hangs if the reader still waits for room

    EXPECT_THAT(
        errorOf([&] { engine.transcribeFile(longOne, piecewise, DecodingOptions{.clipTimestamps = {1}}); }),
        testing::StartsWith("clipTimestamps is not supported with AudioLoadingMode.incremental."));
    EXPECT_THAT(errorOf([&] { engine.transcribeFile("none.wav", piecewise); }),
                testing::StartsWith("Audio file not found"));
    EXPECT_THAT(states.take(), IsEmpty());
}

TEST(FileTranscriptionTest, AnUnreadableFileDoesNotShiftOtherResults) {
    CountingEngine engine;
    States states(engine);
    std::mutex mutex;
    std::set<std::int64_t> windowIds;
    const TranscriptionCallback callback = [&](const TranscriptionProgress& progress) {
        std::lock_guard lock(mutex);
        windowIds.insert(progress.windowId);
        return std::nullopt;
    };
    const std::vector<Path> files{shortOne, "none.wav", longOne};
    for (const bool pieces : {false, true}) {
        const auto input = pieces ? std::optional(piecewise) : std::nullopt;
        const auto results =
            engine.transcribeFiles(files, input, DecodingOptions{.concurrentWorkerCount = 2}, callback);
        ASSERT_EQ(results.size(), 3u);
        EXPECT_THAT(texts(*results[0]), ElementsAre("10"));
        EXPECT_FALSE(results[1]);
        EXPECT_EQ(results[2]->size() > 1, pieces);
        if (pieces)
            EXPECT_THAT(states.take(), ElementsAre("Transcribing", "Finished"));
        else {
            EXPECT_THAT(states.take(), ElementsAre("Converting Audio", "Transcribing", "Finished"));
            EXPECT_THAT(windowIds, ElementsAre(0, 1));
        }
        EXPECT_THAT(engine.transcribeFiles({}, input), IsEmpty());
        states.take();
    }
}
