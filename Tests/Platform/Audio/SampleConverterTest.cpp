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
        // The converter's filter covers 128 samples at the lower rate, and is incomplete at both ends. That
        // is 128 samples of the result, or 128 * to / from if the result has the higher rate. The sum is
        // enough for either case.
        const std::size_t filterLength = from == to ? 0 : 128 * to / from + 128;
        const std::size_t edge = std::min(expected.size() / 4, filterLength);
        double worst = 0;
        for (std::size_t i = edge; i + edge < result.size(); ++i)
            worst = std::max<double>(worst, std::abs(result[i] - expected[i]));
        EXPECT_LT(worst, count < 128 ? 0.05 : 0.001);
        EXPECT_EQ(converted(converter, samples, from, piece), result)
            << "the second signal is converted alike";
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
        EXPECT_LT(std::abs(converter.pendingSamples()), 100); // rounding may put the result slightly ahead
        float worst = 0;
        const std::size_t incomplete = i == 0 ? 100 : 0; // the filter lacks the samples before the first one
        for (std::size_t at = incomplete; at < result.size(); ++at)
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
    converter.convert({}, 8000, result); // without samples, a rate changes nothing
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
    // 16,000 samples per second can't represent 8500 Hz.
    const auto result = converted(converter, tone(8500, 44100, 1), 44100, 4410);
    constexpr std::ptrdiff_t edge = 200; // the tone's sudden start and end contain all frequencies
    EXPECT_LT(*std::max_element(result.begin() + edge, result.end() - edge), 0.0001f);
}

TEST(SampleConverterTest, HandlesInvalidSamplesAndFormats) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    SampleConverter converter(16000);
    const std::vector invalid{0.5f, std::nanf(""), infinity, -infinity, 1e30f, -70.0f};
    EXPECT_THAT(converted(converter, invalid, 16000, invalid.size()),
                ElementsAre(0.5f, 0, 0, 0, 50, -50)); // clipped at 50 times full scale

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

TEST(AVAudioPCMBufferTest, MeanKeepsTheLoudnessOfASingleChannel) {
    const struct {
        std::vector<double> levels; ///< of the same tone in each channel; negative if it's inverted
        double expected;            ///< level of the tone in the mean
    } cases[] = {
        {{0.2}, 0.2},
        {{0.2, 0}, 0.1},     // the average of two channels is never amplified
        {{0.2, -0.18}, 0.2}, // they would cancel each other out
        {{0, 0, 0.2, 0, 0, 0}, 0.2},
        {{0.2, 0.2, 0.2, 0.2}, 0.2},
        {{0.2, -0.2, 0, 0.002}, 16 * 0.002 / 4}, // the average is amplified at most 16 times
        {{0, 0, 0}, 0},
    };
    constexpr std::size_t length = 9999; // isn't a multiple of 50 ms, the length of the function's blocks
    for (const auto& [levels, expected] : cases) {
        SCOPED_TRACE(testing::Message() << levels.size() << " channels, " << expected);
        AVAudioPCMBuffer buffer(AVAudioFormat::standard(44100, levels.size()), length + 1);
        buffer.setFrameLength(length);
        for (std::size_t channel = 0; channel < levels.size(); ++channel)
            std::ranges::copy(tone(441, 44100, length / 44100.0, levels[channel]),
                              buffer.floatChannelData(channel));
        const auto mono = buffer.meanKeepingLoudness();
        ASSERT_EQ(mono.size(), length);
        for (const std::size_t at : {0, 2200, 4400, 6600, 8800}) // near the start of each block
            EXPECT_NEAR(levelOf(441, mono.data() + at, 1000, 44100), expected, 0.001) << at;
    }
}

} // namespace
