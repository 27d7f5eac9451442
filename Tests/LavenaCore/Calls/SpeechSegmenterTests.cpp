#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <gmock/gmock.h>

#include <algorithm>

using namespace lavena;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

constexpr int frameSize = 480;     // 30 ms
constexpr int preRoll = 3200;      // an utterance begins 0.2 s before the speech
constexpr int minSpeechFrames = 9; // speech that an utterance needs: 0.25 s, rounded up
constexpr int framesToClose = 24;  // silence that ends an utterance: 0.7 s, rounded up
constexpr int maxFrames = 834;     // after which an utterance is split: 25 s, rounded up

std::vector<float> frames(int count, float level) {
    return std::vector<float>(std::size_t(count) * frameSize, level);
}

TEST(SpeechSegmenterTests, UtterancesIncludeTheSilenceAroundSpeech) {
    SpeechSegmenter segmenter;
    EXPECT_THAT(segmenter.feed(frames(10, 0)), IsEmpty());
    EXPECT_THAT(segmenter.feed(frames(minSpeechFrames, 0.1f)), IsEmpty());
    EXPECT_THAT(segmenter.feed(frames(framesToClose - 1, 0)), IsEmpty());
    const auto utterances = segmenter.feed(frames(1, 0));
    ASSERT_THAT(utterances, SizeIs(1));
    EXPECT_EQ(utterances[0].startSample, 10 * frameSize - preRoll);
    ASSERT_THAT(utterances[0].samples, SizeIs(preRoll + (minSpeechFrames + framesToClose) * frameSize));
    EXPECT_EQ(utterances[0].samples[preRoll - 1], 0);
    EXPECT_EQ(utterances[0].samples[preRoll], 0.1f);
}

TEST(SpeechSegmenterTests, DropsSoundsTooShortForSpeech) {
    SpeechSegmenter segmenter;
    segmenter.feed(frames(minSpeechFrames - 1, 0.1f));
    EXPECT_THAT(segmenter.feed(frames(30, 0)), IsEmpty());
    segmenter.feed(frames(minSpeechFrames - 1, 0.1f));
    EXPECT_EQ(segmenter.flush(), std::nullopt);
}

TEST(SpeechSegmenterTests, CutsEndlessSpeechInAPauseWithoutLosingASample) {
    SpeechSegmenter segmenter;
    std::vector<Utterance> utterances;
    auto speech = frames(1700, 0.1f);
    const int pauseBegin = 650 * frameSize; // 19.5 s: an utterance may be cut in the last third of its 25 s
    std::fill_n(speech.begin() + pauseBegin, 8 * frameSize, 0.03f); // with the noise of a fan
    // In pieces that don't match the frames, as devices deliver them.
    for (std::size_t at = 0; at < speech.size(); at += 1000)
        for (auto& utterance : segmenter.feed(std::span(speech).subspan(at, 1000)))
            utterances.push_back(utterance);
    if (auto rest = segmenter.flush()) utterances.push_back(*rest);

    ASSERT_THAT(utterances, SizeIs(3));
    std::size_t end = 0;
    for (const Utterance& utterance : utterances) {
        EXPECT_EQ(utterance.startSample, end);
        end += utterance.samples.size();
    }
    EXPECT_EQ(end, speech.size());
    EXPECT_EQ(utterances[0].samples.back(), 0.03f);
    EXPECT_EQ(utterances[1].samples.front(), 0.03f);
    EXPECT_GT(utterances[1].samples.size(), 390'000) << "without a pause, it lasts nearly 25 s";
}

TEST(SpeechSegmenterTests, AfterASplitAShortWordCountsAsSpeech) {
    SpeechSegmenter segmenter;
    constexpr int silence = 14; // too short to end the utterance
    segmenter.feed(frames(maxFrames - silence, 0.1f));
    EXPECT_THAT(segmenter.feed(frames(silence, 0)), SizeIs(1)) << "split in this silence";
    SpeechSegmenter continued = segmenter;
    EXPECT_THAT(segmenter.feed(frames(100, 0)), IsEmpty());
    EXPECT_EQ(segmenter.flush(), std::nullopt);

    continued.feed(frames(5, 0.1f)); // fewer than `minSpeechFrames`
    EXPECT_THAT(continued.feed(frames(framesToClose, 0)), SizeIs(1));
}

TEST(SpeechSegmenterTests, MissingSoundCountsAsSilence) {
    SpeechSegmenter segmenter;
    segmenter.feed(frames(20, 0.1f));
    SpeechSegmenter shortGap = segmenter;
    EXPECT_THAT(shortGap.advanceSilence(20 * frameSize), IsEmpty());
    EXPECT_EQ(shortGap.position(), 40 * frameSize);
    EXPECT_TRUE(shortGap.flush());

    const auto utterances = segmenter.advanceSilence(100'000);
    ASSERT_THAT(utterances, SizeIs(1));
    EXPECT_EQ(utterances[0].startSample, 0);
    EXPECT_THAT(utterances[0].samples, SizeIs((20 + framesToClose) * frameSize));
    EXPECT_EQ(segmenter.position(), 20 * frameSize + 100'000);

    // The position advances by exactly this many samples, even if a frame was incomplete.
    segmenter.feed(std::vector<float>(frameSize - 1, 0));
    EXPECT_THAT(segmenter.advanceSilence(1'000'000'000'000), IsEmpty());
    constexpr std::int64_t position = 21 * frameSize - 1 + 100'000 + 1'000'000'000'000;
    EXPECT_EQ(segmenter.position(), position);
    EXPECT_THAT(segmenter.advanceSilence(-5), IsEmpty());
    segmenter.feed(frames(minSpeechFrames, 0.1f));
    const auto next = segmenter.flush();
    ASSERT_TRUE(next);
    EXPECT_EQ(next->startSample, position / frameSize * frameSize) << "utterances begin with a whole frame";
}

TEST(SpeechSegmenterTests, ThresholdFollowsTheNoiseOutsideSpeechOnly) {
    SpeechSegmenter segmenter;
    constexpr float noise = 0.0055f;
    segmenter.feed(frames(200, noise));
    EXPECT_NEAR(segmenter.currentNoiseFloor(), noise, 1e-5);
    EXPECT_THAT(segmenter.feed(frames(40, 0.015f)), IsEmpty());
    EXPECT_EQ(segmenter.flush(), std::nullopt) << "speech must be three times as loud as the noise";

    // Neither the pauses of an utterance nor missing sound tell how loud the noise is.
    segmenter.feed(frames(20, 0.1f));
    const float floor = segmenter.currentNoiseFloor();
    segmenter.feed(frames(20, 0.001f));
    segmenter.advanceSilence(100'000);
    EXPECT_EQ(segmenter.currentNoiseFloor(), floor);
}

} // namespace
