#include "Tests/Auralex/Core/FakeEngine.h"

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
const Path shortFile = speech / "en-three.wav", longFile = speech / "en-long.wav"; // 10 s and 45 s
const AudioInputOptions piecewise{.audioLoadingMode =
                                      AudioInputOptions::Incremental{.chunkDurationSeconds = 20}};

/// Records the reported states.
class States {
public:
    explicit States(Auralex& engine) {
        engine.transcriptionStateCallback.set(
            [this](TranscriptionState state) { states_.emplace_back(description(state)); });
    }
    std::vector<std::string> sinceLastCall() { return std::exchange(states_, {}); }

private:
    std::vector<std::string> states_;
};

} // namespace

TEST(FileTranscriptionTest, ReportsTheStagesOfATranscription) {
    FakeEngine engine;
    States states(engine);
    EXPECT_THAT(texts(engine.transcribeFile(shortFile)), ElementsAre("10 s"));
    EXPECT_THAT(states.sinceLastCall(), ElementsAre("Converting Audio", "Transcribing", "Finished"));
    EXPECT_GT(engine.currentTimings().audioLoading, 0);

    EXPECT_EQ(errorOf([&] { engine.transcribeFile(speech / "none.wav"); }),
              "Resource path does not exist " + (speech / "none.wav").string());
    EXPECT_THAT(states.sinceLastCall(), ElementsAre("Converting Audio"));

    engine.alwaysFails = true;
    EXPECT_EQ(errorOf([&] { engine.transcribeFile(shortFile); }), "always fails");
    EXPECT_THAT(states.sinceLastCall(), ElementsAre("Converting Audio", "Transcribing", "Finished"))
        << "whether successfully or not";
}

TEST(FileTranscriptionTest, PiecesKeepTheirExactPositions) {
    FakeEngine engine;
    States states(engine);
    std::set<std::int64_t> reported;
    engine.segmentDiscoveryCallback.set([&](const auto& segments) { reported.insert(segments.at(0).seek); });
    engine.audioInputOptions = piecewise;
    const auto results = engine.transcribeFile(longFile);
    EXPECT_THAT(states.sinceLastCall(), ElementsAre("Transcribing", "Finished"));
    ASSERT_GT(results.size(), 1u);
    std::set<std::int64_t> seeks;
    for (const auto& result : results) {
        const TranscriptionSegment segment = result->segments.get()[0];
        seeks.insert(segment.seek);
        EXPECT_EQ(result->seekTime.get(), static_cast<float>(segment.seek) / second);
        EXPECT_EQ(segment.start, *result->seekTime.get() + segmentStart);
    }
    EXPECT_EQ(seeks.size(), results.size());
    EXPECT_EQ(seeks, reported);
}

TEST(FileTranscriptionTest, PiecewiseTranscriptionStopsAtTheFirstError) {
    FakeEngine engine;
    States states(engine);
    engine.alwaysFails = true;
    EXPECT_EQ(errorOf([&] { engine.transcribeFile(longFile, piecewise); }), "always fails");
    EXPECT_THAT(states.sinceLastCall(), ElementsAre("Transcribing", "Finished"));
    platform::waitForAllTasks(); // hangs if the file is still being read

    EXPECT_THAT(
        errorOf([&] { engine.transcribeFile(longFile, piecewise, DecodingOptions{.clipTimestamps = {1}}); }),
        testing::StartsWith("clipTimestamps is not supported with AudioLoadingMode.incremental."));
    EXPECT_THAT(errorOf([&] { engine.transcribeFile("none.wav", piecewise); }),
                testing::StartsWith("Audio file not found"));
    EXPECT_THAT(states.sinceLastCall(), IsEmpty());
}

TEST(FileTranscriptionTest, AnUnreadableFileDoesNotShiftOtherResults) {
    FakeEngine engine;
    States states(engine);
    std::mutex mutex;
    std::set<std::int64_t> windowIds;
    const TranscriptionCallback callback = [&](const TranscriptionProgress& progress) {
        std::lock_guard lock(mutex);
        windowIds.insert(progress.windowId);
        return std::nullopt;
    };
    const std::vector<Path> files{shortFile, "none.wav", longFile};
    for (const bool isPiecewise : {false, true}) {
        const auto input = isPiecewise ? std::optional(piecewise) : std::nullopt;
        const auto results =
            engine.transcribeFiles(files, input, DecodingOptions{.concurrentWorkerCount = 2}, callback);
        ASSERT_EQ(results.size(), 3u);
        EXPECT_THAT(texts(*results[0]), ElementsAre("10 s"));
        EXPECT_FALSE(results[1]);
        EXPECT_EQ(results[2]->size() > 1, isPiecewise);
        if (isPiecewise)
            EXPECT_THAT(states.sinceLastCall(), ElementsAre("Transcribing", "Finished"));
        else {
            EXPECT_THAT(states.sinceLastCall(), ElementsAre("Converting Audio", "Transcribing", "Finished"));
            EXPECT_THAT(windowIds, ElementsAre(0, 1));
        }
        EXPECT_THAT(engine.transcribeFiles({}, input), IsEmpty());
        states.sinceLastCall(); // ignored
    }
}
