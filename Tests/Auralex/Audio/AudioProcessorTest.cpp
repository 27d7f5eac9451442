#include "Auralex/Audio/AudioProcessor.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Tests/Auralex/LogRecorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>

using namespace auralex;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using testing::ElementsAre;
using testing::FloatEq;
using testing::FloatNear;
using testing::Pointwise;

TEST(AudioProcessorTest, PadsOrTrimsToTheWindowLength) {
    std::vector<float> samples{1, 2, 3, 4, 5};
    const auto window = [&](std::int64_t start, std::int64_t length) {
        const auto array = AudioProcessor().padOrTrim(samples, start, length);
        return array ? std::optional(array->multiArrayValue()->toFloats()) : std::nullopt;
    };
    EXPECT_THAT(*window(0, 2), ElementsAre(1, 2));
    EXPECT_THAT(*window(3, 4), ElementsAre(4, 5, 0, 0));
    samples[0] = NAN;
    EXPECT_THAT(*window(0, 2), ElementsAre(0, 2)) << "an invalid sample counts as silence";
    const LogRecorder log;
    EXPECT_EQ(window(5, 4), std::nullopt);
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
    // The sum of all channels is 0.25 and 0.375. It is scaled until its peak is that of the loudest one, 0.5.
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
        {Sum{std::vector{1, 7, -1}}, {0.25f, 0.25f}}, // channels 7 and -1 don't exist
        {Sum{std::vector{5}}, {0.5f, 0}},             // without any valid channel, the first one is used
        {Sum{std::vector{0, 2}}, {0, 0.5f}},
        {One{2}, {-0.5f, 0.125f}},
        {One{7}, {0.5f, 0}},
    };
    for (const auto& [mode, mix] : cases) {
        EXPECT_THAT(AudioProcessor::convertToMono(buffer, mode), Pointwise(FloatEq(), mix))
            << AudioInputOptions::toJson(mode).write();
    }
}

// Despite the function's name, this is no drawing: the colour of each pixel has the bits of one sample.
TEST(AudioProcessorTest, StoresSamplesAsTheColoursOfAnImage) {
    const std::vector<float> samples{1, 0, -1, 0.5f, 0, 0};
    const auto image = AudioProcessor::createWaveformImage(samples, /*width=*/2, /*height=*/2);
    const auto bits = [](float sample) { return std::bit_cast<std::uint32_t>(sample); };
    EXPECT_THAT(image->pixels, ElementsAre(bits(1), bits(0), bits(-1), bits(0.5f)));
    EXPECT_TRUE(AudioProcessor::createWaveformImage(samples, 2, 3));
    EXPECT_FALSE(AudioProcessor::createWaveformImage(samples, 7, 1)) << "there are only six samples";
    EXPECT_FALSE(AudioProcessor::createWaveformImage(samples, 65'536, 65'536));
    EXPECT_FALSE(AudioProcessor::createWaveformImage(samples, -1, -1));
}
