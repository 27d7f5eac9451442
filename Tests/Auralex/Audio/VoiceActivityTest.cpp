#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Audio/EnergyVAD.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace auralex;
using testing::ElementsAre;
using Range = VoiceActivityDetector::Range;
using Flags = std::vector<bool>;

namespace {

constexpr int frameLength = 1600; // samples

/// Returns a frame of samples for each of these levels.
std::vector<float> frames(std::initializer_list<float> levels) {
    std::vector<float> samples;
    for (const float level : levels) samples.insert(samples.end(), frameLength, level);
    return samples;
}

} // namespace

TEST(VoiceActivityTest, FindsTheLoudFrames) {
    const EnergyVAD vad;
    EXPECT_THAT(vad.voiceActivity({}), ElementsAre());
    EXPECT_THAT(vad.voiceActivity(frames({0, 0.02f, 0.021f, -0.5f})), ElementsAre(false, false, true, true))
        << "the threshold is 0.02";
    const EnergyVAD insensitive(16'000, frameLength, /*frameOverlapSamples=*/0, /*energyThreshold=*/0.5f);
    EXPECT_THAT(insensitive.voiceActivity(frames({0.5f})), ElementsAre(false));
    // With an overlap, a frame includes the beginning of the next one.
    const auto overlapping = EnergyVAD::withSeconds(16'000, /*frameLength=*/0.1f, /*frameOverlap=*/0.05f);
    EXPECT_THAT(overlapping.voiceActivity(frames({0, 1, 0})), ElementsAre(true, true, false));
    EXPECT_EQ(vad.voiceActivityIndexToSeconds(10), 1.0f);
    EXPECT_THROW(EnergyVAD(16'000, /*frameLengthSamples=*/0), std::invalid_argument);
}

TEST(VoiceActivityTest, JoinsLoudFramesToChunks) {
    EXPECT_THAT(
        EnergyVAD().calculateActiveChunks(frames({0, 0, 1, 1, 0, 1, 0})),
        ElementsAre(Range{2 * frameLength, 4 * frameLength}, Range{5 * frameLength, 6 * frameLength}));
    // A single remaining sample forms a frame.
    auto samples = frames({0});
    samples.push_back(1);
    EXPECT_THAT(AudioProcessor::calculateNonSilentChunks(samples),
                ElementsAre(Range{frameLength, frameLength + 1}));
}

TEST(VoiceActivityTest, FindsTheFirstOfTheLongestSilences) {
    const struct {
        Flags voice;
        std::optional<Range> silence;
    } cases[] = {
        {{}, {}},
        {{true, true}, {}},
        {{false}, Range{0, 1}},
        {{true, false, false, true, false, false}, Range{1, 3}},
        {{false, true, false, false}, Range{2, 4}},
    };
    for (const auto& [voice, silence] : cases)
        EXPECT_EQ(EnergyVAD().findLongestSilence(voice), silence) << testing::PrintToString(voice);
}

TEST(VoiceActivityTest, RelativeEnergyRunsFromTheReferenceToFullScale) {
    // It is linear in decibels. Without a reference, the scale begins at 0.001 (-60 dB), and 0.1 is -20 dB.
    const auto relative = [](float level, std::optional<float> reference = {}) {
        return AudioProcessor::calculateRelativeEnergy(frames({level}), reference);
    };
    EXPECT_NEAR(relative(0.001f), 0, 1e-5);
    EXPECT_NEAR(relative(0.1f), 2 / 3.0, 1e-5);
    EXPECT_EQ(relative(2), 1);
    EXPECT_EQ(relative(0), 0);
    EXPECT_NEAR(relative(0.1f, 0.01f), 0.5, 1e-5);
    EXPECT_EQ(relative(0.5f, 1.0f), 0) << "nothing lies between the reference and full scale";
    EXPECT_EQ(relative(0, 0.0f), 0);
    constexpr float nothingToCompareWith = std::numeric_limits<float>::infinity();
    EXPECT_EQ(relative(0.5f, nothingToCompareWith), 0) << "the first buffer of a recording";
}

TEST(VoiceActivityTest, DetectsVoiceExceptInTheNewestSecond) {
    struct Recording {
        std::size_t loudFrame;       ///< the only one; each frame lasts 0.1 s
        std::size_t frameCount = 30; ///< 3 s
        float newSeconds = 3;        ///< only these, at the end of the recording, are searched
    };
    const auto isVoiceDetected = [](const Recording& recording) {
        std::vector<float> energy(recording.frameCount, 0.1f);
        energy[recording.loudFrame] = 0.5f;
        return AudioProcessor::isVoiceDetected(energy, recording.newSeconds, /*silenceThreshold=*/0.3f);
    };
    EXPECT_TRUE(isVoiceDetected({.loudFrame = 19}));
    EXPECT_FALSE(isVoiceDetected({.loudFrame = 20})) << "in the last second";
    EXPECT_TRUE(isVoiceDetected({.loudFrame = 4, .frameCount = 5}))
        << "if there is only a second or less, all of it counts";
    EXPECT_FALSE(isVoiceDetected({.loudFrame = 0, .newSeconds = 2}));
    EXPECT_TRUE(isVoiceDetected({.loudFrame = 10, .newSeconds = 2}));
    EXPECT_FALSE(isVoiceDetected({.loudFrame = 29, .newSeconds = 0}));
    EXPECT_FALSE(isVoiceDetected({.loudFrame = 29, .newSeconds = -1}));
}
