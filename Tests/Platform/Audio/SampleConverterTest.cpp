#include "Platform/Audio/SampleConverter.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Tests/Platform/Audio/SoundProbe.h"

#include <gmock/gmock.h>

#include <limits>

namespace {

using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using platform::SampleConverter;
using testing::ElementsAre;

/// Converts the samples in pieces of this size.
std::vector<float> converted(SampleConverter& converter, std::span<const float> samples, double rate,
                             std::size_t piece) {
    std::vector<float> result;
    for (; !samples.empty(); samples = samples.subspan(std::min(piece, samples.size())))
        converter.convert(samples.first(std::min(piece, samples.size())), rate, result);
    converter.finish(result);
    return result;
}

TEST(SampleConverterTest, ResultDoesNotDependOnThePieceSize) {
    struct Case {
        double from, to;
        std::size_t count, piece;
    };
    for (const auto& [from, to, count, piece] : {
             Case{44100, 16000, 44100, 4410},
             Case{44100, 16000, 44100, 77},
             Case{48000, 16000, 480001, 480001},
             Case{8000, 16000, 8000, 800},
             Case{96000, 16000, 9600, 1000},
             Case{44100, 16000, 100, 100}, // shorter than the filter
             Case{1000, 192000, 1000, 10},
             Case{16000, 16000, 1600, 160},
         }) {
        SCOPED_TRACE(testing::Message() << from << " Hz in pieces of " << piece);
        SampleConverter converter(to);
        const auto samples = tone(300, from, static_cast<double>(count) / from);
        const auto result = converted(converter, samples, from, piece);
        const auto expected = tone(300, to, static_cast<double>(count) / from);
        ASSERT_NEAR(static_cast<double>(result.size()), static_cast<double>(count) * to / from, 0.5);
        double worst = 0;
        // The filter is incomplete at both ends.
        const auto edge = from == to ? 0 : std::min<std::size_t>(expected.size() / 4, 128 * to / from + 128);
        for (std::size_t i = edge; i + edge < result.size(); ++i)
            worst = std::max<double>(worst, std::abs(result[i] - expected[i]));
        EXPECT_LT(worst, count == 100 ? 0.05 : 0.001);
        EXPECT_EQ(converted(converter, samples, from, piece), result) << "a new stream";
    }
}

TEST(SampleConverterTest, ConvertsAnHourWithoutDriftOrSeams) {
    SampleConverter converter(16000);
    const auto minute = tone(300, 44100, 60), expected = tone(300, 16000, 60); // a whole number of periods
    std::vector<float> result;
    std::size_t count = 0;
    for (int i = 0; i < 60; ++i) {
        for (std::size_t at = 0; at < minute.size(); at += 1024) // as devices deliver it
            converter.convert(std::span(minute).subspan(at, std::min<std::size_t>(1024, minute.size() - at)),
                              44100, result);
        EXPECT_LT(std::abs(converter.pendingSamples()), 100);
        float worst = 0;
        for (std::size_t at = i == 0 ? 100 : 0; at < result.size(); ++at)
            worst = std::max(worst, std::abs(result[at] - expected[(count + at) % expected.size()]));
        EXPECT_LT(worst, 0.001f) << "minute " << i;
        count += result.size();
        result.clear();
    }
    converter.finish(result);
    EXPECT_EQ(count + result.size(), 3600u * 16000);
}

TEST(SampleConverterTest, StartsANewSignalWhenTheRateChanges) {
    SampleConverter converter(16000);
    const auto first = tone(300, 44100, 0.5), second = tone(300, 48000, 0.5);
    std::vector<float> expected = converted(converter, first, 44100, 1024);
    const auto rest = converted(converter, second, 48000, 1024);
    expected.insert(expected.end(), rest.begin(), rest.end());

    std::vector<float> result;
    const auto convert = [&](std::span<const float> samples, double rate) {
        for (; !samples.empty(); samples = samples.subspan(std::min<std::size_t>(1024, samples.size())))
            converter.convert(samples.first(std::min<std::size_t>(1024, samples.size())), rate, result);
    };
    convert(first, 44100.4); // a device's clock is never exact
    EXPECT_THROW(converter.convert(second, 0, result), platform::AudioError);
    converter.convert({}, 8000, result);
    convert(second, 48000);
    converter.finish(result);
    EXPECT_EQ(result, expected);

    convert(first, 44100);
    converter.reset();
    result.clear();
    converter.finish(result);
    EXPECT_THAT(result, testing::IsEmpty());
}

TEST(SampleConverterTest, RemovesFrequenciesThatWouldAlias) {
    SampleConverter converter(16000);
    auto result = converted(converter, tone(8500, 44100, 1), 44100, 4410);
    result.erase(result.begin(), result.begin() + 200);
    result.resize(result.size() - 200);
    EXPECT_LT(*std::max_element(result.begin(), result.end()), 0.0001f);
}

TEST(SampleConverterTest, HandlesInvalidSamplesAndFormats) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    SampleConverter converter(16000);
    EXPECT_THAT(
        converted(converter, std::vector{0.5f, std::nanf(""), infinity, -infinity, 1e30f, -70.0f}, 16000, 6),
        ElementsAre(0.5f, 0, 0, 0, 50, -50));

    auto samples = tone(300, 48000, 1);
    samples[24000] = std::nanf("");
    const auto result = converted(converter, samples, 48000, 4800);
    EXPECT_NEAR(levelOf(300, result.data(), result.size(), 16000), 0.5, 0.001);

    EXPECT_THROW(SampleConverter(1), platform::AudioError);
    EXPECT_THROW(converted(converter, samples, std::nan(""), 10), platform::AudioError);
    EXPECT_THROW(AVAudioPCMBuffer(AVAudioFormat::standard(16000, 0), 10), platform::AudioError);
}

TEST(AVAudioPCMBufferTest, AveragesItsChannels) {
    AVAudioPCMBuffer buffer(AVAudioFormat::standard(48000, 4), 3);
    const float levels[] = {0.25f, 0.5f, 0, 1.25f};
    for (std::size_t channel = 0; channel < 4; ++channel)
        for (std::size_t i = 0; i < 3; ++i)
            buffer.floatChannelData(channel)[i] = levels[channel] * static_cast<float>(i);
    buffer.setFrameLength(2);
    EXPECT_THAT(buffer.mean(), ElementsAre(0, 0.5f));
}

TEST(AVAudioPCMBufferTest, LoudMeanKeepsTheLevelOfASingleChannel) {
    const struct {
        std::vector<double> levels; ///< of one tone, in each channel
        double mixed;
    } cases[] = {
        {{0.2}, 0.2},
        {{0.2, 0}, 0.1},
        {{0.2, -0.18}, 0.2},
        {{0, 0, 0.2, 0, 0, 0}, 0.2},
        {{0.2, 0.2, 0.2, 0.2}, 0.2},
        {{0.2, -0.2, 0, 0.002}, 0.008}, // amplified at most 16 times
        {{0, 0, 0}, 0},
    };
    for (const auto& [levels, mixed] : cases) {
        SCOPED_TRACE(testing::Message() << levels.size() << " channels, " << mixed);
        AVAudioPCMBuffer buffer(AVAudioFormat::standard(44100, levels.size()), 10000);
        buffer.setFrameLength(9999);
        for (std::size_t channel = 0; channel < levels.size(); ++channel)
            std::ranges::copy(tone(441, 44100, 9999 / 44100.0, levels[channel]),
                              buffer.floatChannelData(channel));
        const auto mono = buffer.meanKeepingLoudness();
        ASSERT_EQ(mono.size(), 9999u);
        for (std::size_t at = 0; at < 9900; at += 2200)
            EXPECT_NEAR(levelOf(441, mono.data() + at, 1000, 44100), mixed, 0.001) << at;
    }
}

} // namespace
