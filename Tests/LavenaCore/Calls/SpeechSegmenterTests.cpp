#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <gmock/gmock.h>

#include <algorithm>

using namespace lavena;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

std::vector<float> frames(int count, float level) {
    return std::vector<float>(std::size_t(count) * 480, level);
}

TEST(SpeechSegmenterTests, UtterancesIncludeTheSilenceAroundSpeech) {
    SpeechSegmenter segmenter;
    EXPECT_THAT(segmenter.feed(frames(10, 0)), IsEmpty());
    EXPECT_THAT(segmenter.feed(frames(9, 0.1f)), IsEmpty());
    EXPECT_THAT(segmenter.feed(frames(23, 0)), IsEmpty());
    const auto utterances = segmenter.feed(frames(1, 0));
    ASSERT_THAT(utterances, SizeIs(1));
    EXPECT_EQ(utterances[0].startSample, 1600);
    ASSERT_THAT(utterances[0].samples, SizeIs(19040));
    EXPECT_EQ(utterances[0].samples[3199], 0);
    EXPECT_EQ(utterances[0].samples[3200], 0.1f);
}

TEST(SpeechSegmenterTests, DropsSoundsTooShortForSpeech) {
    SpeechSegmenter segmenter;
    segmenter.feed(frames(8, 0.1f));
    EXPECT_THAT(segmenter.feed(frames(30, 0)), IsEmpty());
    segmenter.feed(frames(8, 0.1f));
    EXPECT_EQ(segmenter.flush(), std::nullopt);
}

TEST(SpeechSegmenterTests, CutsEndlessSpeechInAPauseWithoutLosingASample) {
    SpeechSegmenter segmenter;
    std::vector<Utterance> utterances;
    auto speech = frames(1700, 0.1f);
    std::fill_n(speech.begin() + 650 * 480, 8 * 480, 0.03f); // a pause with fan noise, 5 s before the limit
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
    EXPECT_GT(utterances[1].samples.size(), 390'000) << "it had no pause";
}

TEST(SpeechSegmenterTests, AfterASplitAShortWordCountsAsSpeech) {
    SpeechSegmenter segmenter;
    segmenter.feed(frames(820, 0.1f));
    EXPECT_THAT(segmenter.feed(frames(14, 0)), SizeIs(1));
    SpeechSegmenter continued = segmenter;
    EXPECT_THAT(segmenter.feed(frames(100, 0)), IsEmpty());
    EXPECT_EQ(segmenter.flush(), std::nullopt);

    continued.feed(frames(5, 0.1f));
    EXPECT_THAT(continued.feed(frames(24, 0)), SizeIs(1));
}

TEST(SpeechSegmenterTests, MissingSoundCountsAsSilence) {
    SpeechSegmenter segmenter;
    segmenter.feed(frames(20, 0.1f));
    SpeechSegmenter shortGap = segmenter;
    EXPECT_THAT(shortGap.advanceSilence(9600), IsEmpty());
    EXPECT_EQ(shortGap.position(), 19200);
    EXPECT_TRUE(shortGap.flush());

    const auto utterances = segmenter.advanceSilence(100'000);
    ASSERT_THAT(utterances, SizeIs(1));
    EXPECT_EQ(utterances[0].startSample, 0);
    EXPECT_THAT(utterances[0].samples, SizeIs(21120));
    EXPECT_EQ(segmenter.position(), 109'600);

    // The timeline advances by exactly this many samples, even if a frame was incomplete.
    segmenter.feed(std::vector<float>(479, 0));
    EXPECT_THAT(segmenter.advanceSilence(1'000'000'000'000), IsEmpty());
    EXPECT_EQ(segmenter.position(), 1'000'000'110'079);
    EXPECT_THAT(segmenter.advanceSilence(-5), IsEmpty());
    segmenter.feed(frames(9, 0.1f));
    const auto next = segmenter.flush();
    ASSERT_TRUE(next);
    EXPECT_EQ(next->startSample, 1'000'000'110'079 / 480 * 480);
}

TEST(SpeechSegmenterTests, ThresholdFollowsTheNoiseOutsideSpeechOnly) {
    SpeechSegmenter segmenter;
    segmenter.feed(frames(200, 0.0055f));
    EXPECT_NEAR(segmenter.currentNoiseFloor(), 0.0055f, 1e-5);
    EXPECT_THAT(segmenter.feed(frames(40, 0.015f)), IsEmpty());
    EXPECT_EQ(segmenter.flush(), std::nullopt) << "as loud as the noise may get";

    segmenter.feed(frames(20, 0.1f));
    const float floor = segmenter.currentNoiseFloor();
    segmenter.feed(frames(20, 0.001f));
    segmenter.advanceSilence(100'000);
    EXPECT_EQ(segmenter.currentNoiseFloor(), floor);
}

} // namespace
