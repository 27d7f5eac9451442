#include "Auralex/Audio/AudioProcessor.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Tests/Auralex/LogRecorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

using namespace auralex;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using testing::ElementsAre;
using testing::FloatEq;
using testing::FloatNear;
using testing::Pointwise;

TEST(AudioProcessorTest, PadsOrTrimsToTheWindowLength) {
    std::vector<float> samples(100);
    std::iota(samples.begin(), samples.end(), -49.0f);
    const auto window = [&](std::int64_t start, std::int64_t length) {
        const auto array = AudioProcessor().padOrTrim(samples, start, length);
        return array ? std::optional(array->multiArrayValue()->toFloats()) : std::nullopt;
    };
    EXPECT_THAT(*window(0, 2), ElementsAre(-49, -48));
    EXPECT_THAT(*window(98, 4), ElementsAre(49, 50, 0, 0));
    samples[0] = NAN;
    EXPECT_THAT(*window(0, 2), ElementsAre(0, -48));
    const LogRecorder log;
    EXPECT_EQ(window(100, 4), std::nullopt);
    EXPECT_EQ(window(-1, 4), std::nullopt);
    EXPECT_TRUE(log.has("startIndex is outside the buffer size"));
}

TEST(AudioProcessorTest, RecordsTheBuffersPassedToIt) {
    AudioProcessor processor;
    std::vector<float> heard;
    processor.setAudioBufferCallback([&](const auto& buffer) { heard.push_back(buffer.front()); });
    for (const float level : {0.001f, 0.01f, 0.001f})
        processor.processBuffer(std::vector<float>(AudioProcessor::minBufferLength, level));
    EXPECT_THAT(heard, ElementsAre(0.001f, 0.01f, 0.001f));
    EXPECT_EQ(processor.audioSampleCount(), 3 * AudioProcessor::minBufferLength);
    // A third of the way from the quietest, at -60 dB, to full scale.
    EXPECT_THAT(processor.relativeEnergy(), ElementsAre(0, FloatNear(1 / 3.0f, 1e-5f), FloatNear(0, 1e-5f)));
}

TEST(AudioProcessorTest, MixIsAsLoudAsTheLoudestChannel) {
    AVAudioPCMBuffer buffer(AVAudioFormat::standard(44100, 3), 8);
    buffer.setFrameLength(2);
    const std::vector<std::vector<float>> channels{{0.5f, 0}, {0.25f, 0.25f}, {-0.5f, 0.125f}};
    for (std::size_t i = 0; i < 3; ++i)
        std::copy(channels[i].begin(), channels[i].end(), buffer.floatChannelData(i));

    using Sum = AudioInputOptions::SumChannels;
    using One = AudioInputOptions::SpecificChannel;
    const struct {
        AudioProcessor::ChannelMode mode;
        std::vector<float> mix;
    } cases[] = {
        {Sum{}, {1 / 3.0f, 0.5f}},
        {Sum{std::vector<int>{}}, {1 / 3.0f, 0.5f}},
        {Sum{std::vector{0, 1}}, {0.5f, 1 / 6.0f}},
        {Sum{std::vector{1, 7, -1}}, {0.25f, 0.25f}},
        {Sum{std::vector{5}}, {0.5f, 0}},
        {Sum{std::vector{0, 2}}, {0, 0.5f}},
        {One{2}, {-0.5f, 0.125f}},
        {One{7}, {0.5f, 0}},
    };
    for (const auto& [mode, mix] : cases) {
        EXPECT_THAT(AudioProcessor::convertToMono(buffer, mode), Pointwise(FloatEq(), mix))
            << AudioInputOptions::toJson(mode).write();
    }
}

TEST(AudioProcessorTest, WaveformImageNeedsOneSamplePerPixel) {
    const std::vector<float> samples{1, 0, -1, 0.5f, 0, 0};
    const auto image = AudioProcessor::createWaveformImage(samples, 2, 2);
    EXPECT_THAT(image->pixels, ElementsAre(0x3f800000, 0, 0xbf800000, 0x3f000000));
    EXPECT_TRUE(AudioProcessor::createWaveformImage(samples, 2, 3));
    EXPECT_FALSE(AudioProcessor::createWaveformImage(samples, 7, 1));
    EXPECT_FALSE(AudioProcessor::createWaveformImage(samples, 65'536, 65'536));
    EXPECT_FALSE(AudioProcessor::createWaveformImage(samples, -1, -1));
}
