#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Audio/EnergyVAD.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace auralex;
using testing::ElementsAre;
using Range = VoiceActivityDetector::Range;
using Flags = std::vector<bool>;

namespace {

/// Returns frames of 1600 samples at these levels.
std::vector<float> frames(std::initializer_list<float> levels) {
    std::vector<float> samples;
    for (const float level : levels) samples.insert(samples.end(), 1600, level);
    return samples;
}

} // namespace

TEST(VoiceActivityTest, FindsTheLoudStretches) {
    const EnergyVAD vad;
    EXPECT_THAT(vad.voiceActivity({}), ElementsAre());
    EXPECT_THAT(vad.voiceActivity(frames({0, 0.02f, 0.021f, -0.5f})), ElementsAre(false, false, true, true));
    EXPECT_THAT(EnergyVAD(16'000, 1600, 0, 0.5f).voiceActivity(frames({0.5f})), ElementsAre(false));
    EXPECT_THAT(vad.calculateActiveChunks(frames({0, 0, 1, 1, 0, 1, 0})),
                ElementsAre(Range{3200, 6400}, Range{8000, 9600}));
    // A single remaining sample forms a frame.
    auto samples = frames({0});
    samples.push_back(1);
    EXPECT_THAT(AudioProcessor::calculateNonSilentChunks(samples), ElementsAre(Range{1600, 1601}));
    // With an overlap, a frame includes the beginning of the next one.
    EXPECT_THAT(EnergyVAD::withSeconds(16'000, 0.1f, 0.05f).voiceActivity(frames({0, 1, 0})),
                ElementsAre(true, true, false));
    EXPECT_EQ(vad.voiceActivityIndexToSeconds(10), 1.0f);
    EXPECT_THROW(EnergyVAD(16'000, 0), std::invalid_argument);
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
    EXPECT_EQ(relative(0.5f, std::numeric_limits<float>::infinity()), 0) << "the first buffer of a recording";
}

TEST(VoiceActivityTest, DetectsVoiceExceptInTheNewestSecond) {
    const auto detected = [](std::size_t loud, std::size_t count, float seconds) {
        std::vector<float> energy(count, 0.1f);
        energy[loud] = 0.5f;
        return AudioProcessor::isVoiceDetected(energy, seconds, 0.3f);
    };
    EXPECT_TRUE(detected(19, 30, 3));
    EXPECT_FALSE(detected(20, 30, 3));
    EXPECT_TRUE(detected(4, 5, 3));
    EXPECT_FALSE(detected(0, 30, 2)) << "before the seconds that count";
    EXPECT_TRUE(detected(10, 30, 2));
    EXPECT_FALSE(detected(29, 30, 0));
    EXPECT_FALSE(detected(29, 30, -1));
}
