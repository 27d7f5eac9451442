#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "VantorAudio/Diarization/Offline/ConstrainedClusterAssignment.h"
#include "VantorAudio/Diarization/Offline/OfflineReconstruction.h"
#include "VantorAudio/Diarization/Offline/ZeroVoteReembedder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vantor;
using namespace diarizationModels;
using platform::Matrix;
using testing::ElementsAre;

namespace {

constexpr int nobody = ConstrainedClusterAssignment::noSpeaker;
/// Each window numbers its three speakers on its own. This row tells who they are in the recording: the first
/// is speaker 0, the second is speaker 1, and the third isn't recognised.
const Matrix<int> speakersOfWindow{{0, 1, nobody}};

/// Returns lines like "S1 0.00-2.50 quality 1.00".
std::vector<std::string> summary(const std::vector<TimedSpeakerSegment>& segments) {
    std::vector<std::string> lines;
    for (const auto& s : segments)
        lines.push_back(fmt::format("{} {:.2f}-{:.2f} quality {:.2f}", s.speakerId, s.startTimeSeconds,
                                    s.endTimeSeconds, s.qualityScore));
    return lines;
}

const Matrix<double> twoSpeakers{{1, 0}, {0, 1}}; ///< their embeddings

/// Returns the turns in a single window with two speakers.
std::vector<std::string> turns(const OfflineDiarizerConfig& config, double frameSeconds,
                               const std::string& first, const std::string& second) {
    return summary(OfflineReconstruction(config).buildSegments(windows({{first, second}}, frameSeconds),
                                                               speakersOfWindow, twoSpeakers));
}

} // namespace

TEST(OfflineReconstruction, JoinsOverlappingWindows) {
    // The second window begins at 2 s, and has the two speakers in reverse order.
    const auto output = windows({{"###.", "..##"}, {"###.", "#..."}}, /*frameSeconds=*/1, {0, 2});
    const Matrix<int> speakersOfWindows{{0, 1, nobody}, {1, 0, nobody}};
    const auto segments = OfflineReconstruction({}).buildSegments(output, speakersOfWindows, twoSpeakers);
    EXPECT_THAT(summary(segments), ElementsAre("S1 0.00-3.00 quality 1.00", "S2 2.00-5.00 quality 1.00"));
    EXPECT_THAT(segments[1].embedding, ElementsAre(0, 1));
}

TEST(OfflineReconstruction, RoundsHalvesOfTheSpeakerCountToEven) {
    // Both windows cover the same two seconds. The mean of their speaker counts is 0.5, then 1.5. So it is
    // rounded to 0, then to 2.
    const auto output = windows({{"##", ".#"}, {".#", ".."}}, /*frameSeconds=*/1, {0, 0});
    const Matrix<int> sameOrder{{0, 1, nobody}, {0, 1, nobody}};
    EXPECT_THAT(summary(OfflineReconstruction({}).buildSegments(output, sameOrder, twoSpeakers)),
                ElementsAre("S1 1.00-2.00 quality 1.00", "S2 1.00-2.00 quality 1.00"));
}

TEST(OfflineReconstruction, GuessesTheFirstSpeakerIfNobodyIsRecognised) {
    const auto output = windows({{"..", "..", "##"}}, /*frameSeconds=*/1);
    EXPECT_THAT(summary(OfflineReconstruction({}).buildSegments(output, speakersOfWindow, twoSpeakers)),
                ElementsAre("S1 0.00-2.00 quality 0.00"));
    const auto withoutSpeakers = OfflineReconstruction({}).buildSegments(output, {}, {});
    EXPECT_THAT(summary(withoutSpeakers), ElementsAre("S1 0.00-2.00 quality 0.00"));
    EXPECT_TRUE(withoutSpeakers[0].embedding.empty());
}

TEST(OfflineReconstruction, ClosesShortGapsAndDropsShortTurns) {
    OfflineDiarizerConfig config;
    config.postProcessing.minGapDurationSeconds = 0.5;
    EXPECT_THAT(turns(config, /*frameSeconds=*/0.25, "####..####", ".........."),
                ElementsAre("S1 0.00-2.50 quality 1.00"));
    // A longer gap stays. The second turn is dropped, because it lasts less than a second.
    EXPECT_THAT(turns(config, 0.25, "####...###", ".........."), ElementsAre("S1 0.00-1.00 quality 1.00"));
    // Another speaker who starts in between keeps the turns apart.
    EXPECT_THAT(
        turns(config, 0.5, "###.###", ".###..."),
        ElementsAre("S1 0.00-1.50 quality 1.00", "S2 0.50-2.00 quality 1.00", "S1 2.00-3.50 quality 1.00"));
}

TEST(OfflineReconstruction, TheLaterTurnLosesTheOverlapOnRequest) {
    OfflineDiarizerConfig config;
    config.postProcessing.exclusiveSegments = true;
    config.postProcessing.minGapDurationSeconds = 0.5;
    // Three of five frames are left, and as much of the quality.
    EXPECT_THAT(turns(config, /*frameSeconds=*/0.5, "###....", ".#####."),
                ElementsAre("S1 0.00-1.50 quality 1.00", "S2 1.50-3.00 quality 0.60"));
    // Here, only one of three is left. Such a short turn is dropped, but still keeps those around it apart.
    EXPECT_THAT(turns(config, 0.5, "###.###", ".###..."),
                ElementsAre("S1 0.00-1.50 quality 1.00", "S1 2.00-3.50 quality 1.00"));
}

TEST(OfflineReconstruction, ComparesTheVoiceIfNobodyIsRecognised) {
    OfflineDiarizerConfig config;
    config.zeroVoteReembed.enabled = true; // windows "vote" for the speakers whom they recognise
    // For two seconds, somebody talks who isn't recognised.
    const auto output = windows({{"..##", "....", "##.."}}, /*frameSeconds=*/1);
    std::vector<std::pair<double, double>> embeddedSpans;
    const auto turnsIfVoiceIs = [&](std::optional<std::vector<float>> embedding) {
        const auto embedSpan = [&](double start, double end) {
            embeddedSpans.emplace_back(start, end);
            return embedding;
        };
        return summary(
            OfflineReconstruction(config).buildSegments(output, speakersOfWindow, twoSpeakers, embedSpan));
    };
    EXPECT_THAT(turnsIfVoiceIs(std::vector<float>{0, 2}), // like that of the second speaker, {0, 1}
                ElementsAre("S2 0.00-2.00 quality 0.00", "S1 2.00-4.00 quality 1.00"));
    // Without a usable embedding, the first speaker is a guess.
    EXPECT_THAT(turnsIfVoiceIs(std::nullopt), ElementsAre("S1 0.00-4.00 quality 0.50"));
    EXPECT_THAT(turnsIfVoiceIs(std::vector<float>{0, 0}), ElementsAre("S1 0.00-4.00 quality 0.50"));
    EXPECT_THAT(embeddedSpans, testing::Each(std::pair(0.0, 2.0)));
}

TEST(ZeroVoteReembedder, FindsLongStretchesOfUnrecognisedSpeech) {
    const auto stretches = [](double frameDuration, double minDurationSeconds) {
        const std::vector<int> speakersPerFrame{1, 1, 1, 0, 1};
        const std::vector<bool> isRecognised(5, false); // no window "votes" for a speaker
        return ZeroVoteReembedder::detectRuns(speakersPerFrame, isRecognised, frameDuration,
                                              minDurationSeconds);
    };
    EXPECT_THAT(stretches(/*frameDuration=*/1, /*minDurationSeconds=*/1),
                ElementsAre(ZeroVoteReembedder::FrameRange{0, 3}, ZeroVoteReembedder::FrameRange{4, 5}));
    EXPECT_TRUE(stretches(0.017, 0.4).empty()) << "three frames are shorter than 0.4 s";
}

TEST(OfflineReconstruction, TheSpeakerDatabaseHoldsMeans) {
    const std::vector<TimedSpeakerSegment> segments{{"S1", {1, 3}, 0, 1, 1}, {"S1", {3, 5}, 2, 3, 1}};
    EXPECT_THAT(OfflineReconstruction::buildSpeakerDatabase(segments),
                ElementsAre(testing::Pair("S1", ElementsAre(2, 4))));
}
