#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

std::vector<float> frames(int count, float level) {
    return std::vector<float>(std::size_t(count) * 480, level);
}

TEST(SpeechSegmenterTests, CutsSpeechWithItsPreRollAndTheSilenceBehindIt) {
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

TEST(SpeechSegmenterTests, DropsWhatIsTooShortForSpeech) {
    SpeechSegmenter segmenter;
    segmenter.feed(frames(8, 0.1f));
    EXPECT_THAT(segmenter.feed(frames(30, 0)), IsEmpty());
    segmenter.feed(frames(8, 0.1f));
    EXPECT_EQ(segmenter.flush(), std::nullopt);
}

TEST(SpeechSegmenterTests, CutsEndlessSpeechWithoutLosingASample) {
    SpeechSegmenter segmenter;
    std::vector<Utterance> utterances;
    // In pieces that fit no frame, as devices deliver them.
    const auto speech = frames(1700, 0.1f);
    for (std::size_t at = 0; at < speech.size(); at += 1000)
        for (auto& utterance : segmenter.feed(std::span(speech).subspan(at, 1000)))
            utterances.push_back(utterance);
    ASSERT_THAT(utterances, SizeIs(2));
    EXPECT_EQ(utterances[0].startSample, 0);
    EXPECT_THAT(utterances[0].samples, SizeIs(400'320));
    EXPECT_EQ(utterances[1].startSample, 400'320);
    EXPECT_THAT(utterances[1].samples, SizeIs(400'320));

    const auto rest = segmenter.flush();
    ASSERT_TRUE(rest);
    EXPECT_EQ(rest->startSample, 800'640);
    EXPECT_THAT(rest->samples, SizeIs(1700 * 480 - 800'640));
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

    // The timeline goes on to the sample, whatever was waiting for its frame.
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
