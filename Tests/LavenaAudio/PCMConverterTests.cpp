#include "LavenaAudio/PCMConverter.h"

#include "LavenaAudio/AudioFileReader.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Tasks/Cancellation.h"
#include "Tests/Platform/Audio/SoundProbe.h"
#include "Tests/Support/Resources.h"

#include <gmock/gmock.h>

using namespace lavena;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using testing::Each;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

/// The same sound in every channel, times its level.
AVAudioPCMBuffer buffer(double rate, std::span<const float> sound, const std::vector<float>& levels) {
    AVAudioPCMBuffer made(AVAudioFormat::standard(rate, levels.size()), sound.size());
    made.setFrameLength(sound.size());
    for (std::size_t channel = 0; channel < levels.size(); ++channel)
        for (std::size_t i = 0; i < sound.size(); ++i)
            made.floatChannelData(channel)[i] = sound[i] * levels[channel];
    return made;
}

TEST(PCMConverterTests, AveragesChannels) {
    const std::vector<float> ones(1600, 1);
    PCMConverter converter;
    EXPECT_EQ(converter.convert(buffer(16'000, ones, {1.5f})), std::vector<float>(1600, 1.5f));
    EXPECT_THAT(converter.convert(buffer(16'000, ones, {0.5f, -0.5f})), Each(0));
    EXPECT_EQ(converter.convert(buffer(16'000, ones, {0.25f, 0.5f, 0, 1.25f})),
              std::vector<float>(1600, 0.5f));
    EXPECT_THAT(converter.convert(buffer(16'000, {}, {1})), IsEmpty());
}

TEST(PCMConverterTests, BuffersOfAStreamAreOneSignal) {
    const auto sound = tone(440, 44'100, 2);
    PCMConverter converter;
    std::vector<float> converted;
    const auto add = [&](const std::vector<float>& samples) {
        converted.insert(converted.end(), samples.begin(), samples.end());
    };
    for (std::size_t at = 0; at < sound.size(); at += 4410)
        add(converter.convert(buffer(44'100, std::span(sound).subspan(at, 4410), {0.5f, 1.5f})));
    add(converter.flush());
    ASSERT_THAT(converted, SizeIs(32'000));
    const auto expected = tone(440, 16'000, 2);
    for (std::size_t i = 100; i < 31'900; ++i) ASSERT_NEAR(converted[i], expected[i], 0.002) << i;
}

TEST(AudioFileReaderTests, ReadsAnyFileWhole) {
    const platform::Path resources = test::resources();
    const auto samples = AudioFileReader::samples(resources / "voices-mini/meetings/meeting1.flac");
    EXPECT_NEAR(double(samples.size()), 34 * 16'000.0, 16'000);
    EXPECT_GT(countAbove(0.005f, samples), 5 * 16'000u);
    EXPECT_THROW(AudioFileReader::samples("/nowhere/call.wav"), platform::AudioError);

    const platform::Cancellation flag;
    flag.cancel();
    const platform::CancellationScope scope(flag);
    EXPECT_THROW(AudioFileReader::samples(resources / "voices-mini/meetings/meeting1.flac"),
                 platform::CancellationError);
}

} // namespace
