#include "VantorAudio/Diarization/Offline/OfflineReconstruction.h"
#include "VantorAudio/Diarization/Offline/SegmentationOutput.h"
#include "VantorAudio/Diarization/Offline/ZeroVoteReembedder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vantor;
using platform::Matrix;
using testing::ElementsAre;

namespace {

/// Returns windows of frames of `frameSeconds`, each written as one digit per local speaker: "110".
SegmentationOutput windows(double frameSeconds, const std::vector<std::vector<std::string>>& frames,
                           std::vector<double> offsets) {
    SegmentationOutput output;
    output.numChunks = int(frames.size());
    output.numFrames = int(frames.front().size());
    output.numSpeakers = 3;
    output.chunkOffsets = std::move(offsets);
    output.frameDuration = frameSeconds;
    for (const auto& window : frames) {
        Matrix<float> weights;
        for (const std::string& frame : window) {
            std::vector<float> row;
            for (char digit : frame) row.push_back(float(digit - '0'));
            weights.appendRow(std::span<const float>(row));
        }
        output.speakerWeights.push_back(std::move(weights));
    }
    return output;
}

std::vector<std::string> summary(const std::vector<TimedSpeakerSegment>& segments) {
    std::vector<std::string> lines;
    for (const auto& s : segments) {
        char line[64];
        std::snprintf(line, sizeof line, "%s %.2f %.2f %.2f", s.speakerId.c_str(), s.startTimeSeconds,
                      s.endTimeSeconds, s.qualityScore);
        lines.emplace_back(line);
    }
    return lines;
}

const Matrix<double> twoSpeakers{{1, 0}, {0, 1}};

/// Returns the turns of a single window whose first two local speakers are the global ones. Their speech is
/// written with one letter per frame: "111..11".
std::vector<std::string> turns(OfflineDiarizerConfig config, double frameSeconds, const std::string& first,
                               const std::string& second) {
    std::vector<std::string> frames;
    for (std::size_t i = 0; i < first.size(); ++i)
        frames.push_back({first[i] == '.' ? '0' : '1', second[i] == '.' ? '0' : '1', '0'});
    return summary(OfflineReconstruction(config).buildSegments(windows(frameSeconds, {frames}, {0}),
                                                               {{0, 1, -2}}, twoSpeakers));
}

} // namespace

TEST(OfflineReconstruction, WindowsVoteOnWhoTalks) {
    const auto output = windows(1, {{"100", "100", "110", "010"}, {"110", "100", "100", "000"}}, {0, 2});
    const auto segments =
        OfflineReconstruction({}).buildSegments(output, {{0, 1, -2}, {1, 0, -2}}, twoSpeakers);
    EXPECT_THAT(summary(segments), ElementsAre("S1 0.00 3.00 1.00", "S2 2.00 5.00 1.00"));
    EXPECT_THAT(segments[1].embedding, ElementsAre(0, 1));
}

TEST(OfflineReconstruction, RoundsSpeakerCountsToEvenAndAssignsUnknownSpeech) {
    // Averages of 0.5 and 1.5 speakers are rounded to the even neighbour.
    const auto even = windows(1, {{"100", "110"}, {"000", "100"}}, {0, 0});
    EXPECT_THAT(summary(OfflineReconstruction({}).buildSegments(even, {{0, 1, -2}, {0, 1, -2}}, twoSpeakers)),
                ElementsAre("S1 1.00 2.00 1.00", "S2 1.00 2.00 1.00"));

    const auto unassigned = windows(1, {{"001", "001"}}, {0});
    EXPECT_THAT(summary(OfflineReconstruction({}).buildSegments(unassigned, {{0, 1, -2}}, twoSpeakers)),
                ElementsAre("S1 0.00 2.00 0.00"));
    const auto without = OfflineReconstruction({}).buildSegments(unassigned, {}, {});
    EXPECT_THAT(summary(without), ElementsAre("S1 0.00 2.00 0.00"));
    EXPECT_TRUE(without[0].embedding.empty());
}

TEST(OfflineReconstruction, ClosesShortGapsAndDropsShortTurns) {
    OfflineDiarizerConfig config;
    config.postProcessing.minGapDurationSeconds = 0.5;
    EXPECT_THAT(turns(config, 0.25, "1111..1111", ".........."), ElementsAre("S1 0.00 2.50 1.00"));
    EXPECT_THAT(turns(config, 0.25, "1111...111", ".........."), ElementsAre("S1 0.00 1.00 1.00"));
    // Another speaker who starts in between keeps the turns apart.
    EXPECT_THAT(turns(config, 0.5, "111.111", ".111..."),
                ElementsAre("S1 0.00 1.50 1.00", "S2 0.50 2.00 1.00", "S1 2.00 3.50 1.00"));

    config.postProcessing.exclusiveSegments = true;
    EXPECT_THAT(turns(config, 0.5, "111.111", ".111..."),
                ElementsAre("S1 0.00 1.50 1.00", "S1 2.00 3.50 1.00"));
    EXPECT_THAT(turns(config, 0.5, "111....", ".11111."),
                ElementsAre("S1 0.00 1.50 1.00", "S2 1.50 3.00 0.60"));
}

TEST(OfflineReconstruction, EmbedsStretchesWithoutVotesSeparately) {
    OfflineDiarizerConfig config;
    config.zeroVoteReembed.enabled = true;
    const auto output = windows(1, {{"001", "001", "100", "100"}}, {0});
    std::vector<std::pair<double, double>> asked;
    const auto build = [&](std::optional<std::vector<float>> answer) {
        return summary(OfflineReconstruction(config).buildSegments(output, {{0, 1, -2}}, twoSpeakers,
                                                                   [&](double start, double end) {
                                                                       asked.emplace_back(start, end);
                                                                       return answer;
                                                                   }));
    };
    EXPECT_THAT(build(std::vector<float>{0, 2}), ElementsAre("S2 0.00 2.00 0.00", "S1 2.00 4.00 1.00"));
    EXPECT_THAT(build(std::nullopt), ElementsAre("S1 0.00 4.00 0.50"));
    EXPECT_THAT(build(std::vector<float>{0, 0}), ElementsAre("S1 0.00 4.00 0.50"));
    EXPECT_THAT(asked, testing::Each(std::pair(0.0, 2.0)));

    const std::vector<int> counts{1, 1, 1, 0, 1};
    EXPECT_THAT(ZeroVoteReembedder::detectRuns(counts, std::vector<bool>(5), 1, 1),
                ElementsAre(ZeroVoteReembedder::FrameRange{0, 3}, ZeroVoteReembedder::FrameRange{4, 5}));
    EXPECT_TRUE(ZeroVoteReembedder::detectRuns(counts, std::vector<bool>(5), 0.017, 0.4).empty());
}

TEST(OfflineReconstruction, TheSpeakerDatabaseHoldsMeans) {
    const std::vector<TimedSpeakerSegment> segments{{"S1", {1, 3}, 0, 1, 1}, {"S1", {3, 5}, 2, 3, 1}};
    EXPECT_THAT(OfflineReconstruction::buildSpeakerDatabase(segments),
                ElementsAre(testing::Pair("S1", ElementsAre(2, 4))));
}
