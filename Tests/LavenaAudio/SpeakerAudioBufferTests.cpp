#include "LavenaAudio/SpeakerAudioBuffer.h"

#include "Platform/System/Log.h"

#include <gmock/gmock.h>

#include <limits>

using namespace lavena;
using testing::Each;
using testing::ElementsAre;
using testing::SizeIs;

namespace {

std::vector<float> samples(std::size_t count, float value = 0.5f) { return std::vector<float>(count, value); }

/// What becomes of 0.5, which is stored in 16 bits. It is multiplied by 32767 and rounded down, but divided
/// by 32768 when it is read.
constexpr float half = 16383 / 32768.0f;

TEST(SpeakerAudioBufferTests, KeepsSoundAtItsPosition) {
    std::vector<std::string> log;
    const platform::LogCapture capture([&](const auto& entry) { log.push_back(entry.message); });
    SpeakerAudioBuffer buffer(60);
    buffer.append(samples(100), 0);
    buffer.append(samples(100), 300);
    const auto before = buffer.snapshot();
    buffer.append(samples(100), 350); // begins before the stored end, so all of it is dropped
    buffer.append(samples(10), -1);
    EXPECT_EQ(buffer.storedSamples(), 200);
    EXPECT_EQ(buffer.endPosition(), 400);
    EXPECT_THAT(log, SizeIs(1));
    buffer.append(samples(100), 350);
    buffer.append(samples(100, 1), 400);
    EXPECT_THAT(log, SizeIs(1)) << "only the first loss of a meeting is logged";

    EXPECT_EQ(before->sampleCount(), 400);
    const auto whole = before->floats();
    EXPECT_THAT(std::vector(whole.begin(), whole.begin() + 100), Each(half));
    EXPECT_THAT(std::vector(whole.begin() + 100, whole.begin() + 300), Each(0));
    EXPECT_THAT(std::vector(whole.begin() + 300, whole.end()), Each(half));

    std::vector<float> part(20, 9); // all of it must be overwritten
    before->copySamples(part, -10);
    EXPECT_THAT(std::vector(part.begin(), part.begin() + 10), Each(0));
    EXPECT_THAT(std::vector(part.begin() + 10, part.end()), Each(half));
    before->copySamples(part, 390);
    EXPECT_THAT(std::vector(part.begin() + 10, part.end()), Each(0)) << "later sound is not in it";

    buffer.clear();
    buffer.append(samples(5), 7);
    EXPECT_EQ(buffer.snapshot()->sampleCount(), 12);
}

TEST(SpeakerAudioBufferTests, AppendsAcrossChunks) {
    SpeakerAudioBuffer buffer(60);
    std::vector<float> ramp(900'000); // nearly a minute, in chunks of half a minute
    for (std::size_t i = 0; i < ramp.size(); ++i) ramp[i] = float(i % 1000) / 32767;
    buffer.append(ramp, 10);
    std::vector<float> read(900'000);
    buffer.snapshot()->copySamples(read, 10);
    constexpr double roundingError = 1.5 / 32768; // of samples in 16 bits
    for (std::size_t i = 0; i < read.size(); ++i) ASSERT_NEAR(read[i], ramp[i], roundingError) << i;
}

TEST(SpeakerAudioBufferTests, AppendsAllSamplesOrNone) {
    SpeakerAudioBuffer buffer(/*maxSeconds=*/1);
    buffer.append(samples(16'001), /*position=*/0);
    EXPECT_EQ(buffer.storedSamples(), 0);
    buffer.append(samples(16'000), 0);
    EXPECT_EQ(buffer.storedSamples(), 16'000);
}

TEST(SpeakerAudioBufferTests, ClipsLoudAndInvalidSamples) {
    SpeakerAudioBuffer buffer(1);
    buffer.append(std::vector<float>{1.5f, 1, -1.5f, 0.5f, std::numeric_limits<float>::quiet_NaN()}, 0);
    constexpr float loudest = 32767 / 32768.0f; // in 16 bits
    EXPECT_THAT(buffer.snapshot()->floats(), ElementsAre(loudest, loudest, -loudest, half, loudest));
}

} // namespace
