#include "Platform/Audio/SampleReader.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerManager.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace vantor;

namespace {

const platform::Path voices = test::resources() / "voices-mini";

struct Turn {
    double start, end;
    std::string speaker;
};

std::vector<Turn> readTurns(const platform::Path& file) {
    std::istringstream text(platform::files::read(file));
    std::vector<Turn> turns;
    for (Turn turn; text >> turn.start >> turn.end >> turn.speaker;) turns.push_back(turn);
    return turns;
}

} // namespace

/// Compares the turns that real networks find in real sound with those that a plain implementation of the
/// same method has found. The latter are in the files that end with "-found.txt".
TEST(SlowDiarizationTests, FindsEveryTurnWithinTwoFrames) {
    OfflineDiarizerManager manager;
    manager.initialize(OfflineDiarizerModels::load(voices));
    constexpr double twoFrames = 2 * 10.0 / 589; // the networks have 589 frames in ten seconds
    for (int meeting = 1; meeting <= 6; ++meeting) {
        SCOPED_TRACE(meeting);
        const std::string name = "meeting" + std::to_string(meeting);
        const auto turns =
            manager.process(platform::SampleReader(voices / "meetings" / (name + ".flac"), 16000).readAll())
                .segments;
        const auto expected = readTurns(voices / "meetings" / (name + "-found.txt"));
        ASSERT_GT(expected.size(), 1u);
        ASSERT_EQ(turns.size(), expected.size());
        for (std::size_t i = 0; i < turns.size(); ++i) {
            EXPECT_NEAR(turns[i].startTimeSeconds, expected[i].start, twoFrames);
            EXPECT_NEAR(turns[i].endTimeSeconds, expected[i].end, twoFrames);
            EXPECT_EQ(turns[i].speakerId, expected[i].speaker);
        }
    }
}
