#include "Platform/Audio/AVAudioConverter.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

namespace {

using platform::AVAudioConverter;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using Input = AVAudioConverter::Input;
using enum AVAudioConverter::InputStatus;

std::vector<float> tone(double hertz, double rate, std::size_t frames) {
    std::vector<float> samples(frames);
    for (std::size_t i = 0; i < frames; ++i) {
        samples[i] =
            static_cast<float>(0.5 * std::sin(2 * std::numbers::pi * hertz * static_cast<double>(i) / rate));
    }
    return samples;
}

/// The same samples in every channel.
AVAudioPCMBuffer bufferOf(const AVAudioFormat& format, const float* samples, std::size_t frames) {
    AVAudioPCMBuffer buffer(format, frames);
    buffer.setFrameLength(frames);
    for (std::size_t channel = 0; channel < format.channelCount; ++channel) {
        float* target = buffer.floatChannelData(channel);
        for (std::size_t i = 0; i < frames; ++i) target[i * buffer.stride()] = samples[i];
    }
    return buffer;
}

void append(std::vector<float>& samples, const AVAudioPCMBuffer& buffer) {
    const float* data = buffer.floatChannelData(0);
    samples.insert(samples.end(), data, data + buffer.frameLength());
}

/// Converts the samples to mono float, given in pieces of `piece` frames and taken in outputs of `room`
/// frames.
std::vector<float> converted(const std::vector<float>& samples, const AVAudioFormat& source,
                             double targetRate, std::size_t piece, std::size_t room) {
    AVAudioConverter converter(source, AVAudioFormat::standard(targetRate, 1));
    AVAudioPCMBuffer output(converter.targetFormat(), room);
    std::vector<float> result;
    std::size_t given = 0;
    AVAudioPCMBuffer input(source, 0);
    for (;;) {
        const auto status = converter.convert(output, [&]() -> Input {
            if (given == samples.size()) return {endOfStream};
            const auto count = std::min(piece, samples.size() - given);
            input = bufferOf(source, samples.data() + given, count);
            given += count;
            return {haveData, &input};
        });
        append(result, output);
        if (status == AVAudioConverter::OutputStatus::endOfStream) return result;
    }
}

TEST(AVAudioConverterTest, keepsLevelAndTimeWhateverThePieces) {
    struct Case {
        double from, to;
        std::size_t channels, frames, piece, room;
    };
    for (const auto& [from, to, channels, frames, piece, room] : {
             Case{44100, 16000, 2, 44100, 4410, 100000}, // a second in tenths
             Case{44100, 16000, 1, 44100, 77, 100},      // outputs too small for what went in
             Case{48000, 16000, 2, 480001, 480001, 4096},
             Case{8000, 16000, 1, 8000, 800, 1600},
             Case{96000, 16000, 6, 9600, 1000, 1000},
             Case{44100, 16000, 1, 100, 100, 1000}, // shorter than the filter
             Case{16000, 16000, 2, 1600, 160, 100},
         }) {
        SCOPED_TRACE(testing::Message() << from << " Hz in pieces of " << piece);
        const auto result =
            converted(tone(300, from, frames), AVAudioFormat::standard(from, channels), to, piece, room);
        const auto expected = tone(300, to, std::lround(static_cast<double>(frames) * to / from));
        ASSERT_EQ(result.size(), expected.size());
        double worst = 0;
        // The first and last milliseconds lack one side of the filter.
        const std::size_t edge = from == to ? 0 : std::min<std::size_t>(128, expected.size() / 4);
        for (std::size_t i = edge; i + edge < result.size(); ++i) {
            worst = std::max<double>(worst, std::abs(result[i] - expected[i]));
        }
        EXPECT_LT(worst, frames == 100 ? 0.05 : 0.001);
    }
}

TEST(AVAudioConverterTest, leavesNothingOfWhatTheTargetRateCannotHold) {
    const auto format = AVAudioFormat::standard(44100, 1);
    auto result = converted(tone(8500, 44100, 44100), format, 16000, 4410, 4096);
    result.erase(result.begin(), result.begin() + 200);
    result.resize(result.size() - 200);
    EXPECT_LT(*std::max_element(result.begin(), result.end()), 0.0001f);
}

TEST(AVAudioConverterTest, averagesChannelsAndReadsWholeNumbers) {
    const AVAudioFormat source{16000, 2, AVAudioFormat::SampleType::int16, true};
    AVAudioPCMBuffer input(source, 3);
    input.setFrameLength(3);
    const std::int16_t samples[] = {16384, -16384, 16384, 0, -32768, -32768};
    std::copy_n(reinterpret_cast<const std::byte*>(samples), sizeof samples, input.data());

    AVAudioConverter converter(source, AVAudioFormat::standard(16000, 1));
    AVAudioPCMBuffer output(converter.targetFormat(), 10);
    bool given = false;
    converter.convert(output, [&]() -> Input {
        return std::exchange(given, true) ? Input{endOfStream} : Input{haveData, &input};
    });
    std::vector<float> result;
    append(result, output);
    EXPECT_EQ(result, (std::vector<float>{0, 0.25f, -1}));
}

TEST(AVAudioConverterTest, waitsForMoreAndStartsAnew) {
    const auto format = AVAudioFormat::standard(48000, 1);
    AVAudioConverter converter(format, AVAudioFormat::standard(16000, 1));
    AVAudioPCMBuffer output(converter.targetFormat(), 20000);
    const auto samples = tone(300, 48000, 4800);
    const auto input = bufferOf(format, samples.data(), samples.size());

    std::vector<float> first;
    for (const auto last : {noDataNow, endOfStream}) {
        bool given = false;
        const auto status = converter.convert(output, [&]() -> Input {
            return std::exchange(given, true) ? Input{last} : Input{haveData, &input};
        });
        EXPECT_EQ(status == AVAudioConverter::OutputStatus::inputRanDry, last == noDataNow);
        append(first, output);
    }
    EXPECT_EQ(first.size(), 3200u);

    bool given = false;
    std::vector<float> second;
    converter.convert(output, [&]() -> Input {
        return std::exchange(given, true) ? Input{endOfStream} : Input{haveData, &input};
    });
    append(second, output);
    ASSERT_EQ(second.size(), 1600u);
    EXPECT_TRUE(std::equal(second.begin(), second.begin() + 1000, first.begin()));
}

TEST(AVAudioConverterTest, refusesFormatsThatAreNone) {
    EXPECT_THROW(AVAudioConverter({}, AVAudioFormat::standard(16000, 1)), platform::AudioError);
    EXPECT_THROW(AVAudioPCMBuffer(AVAudioFormat::standard(16000, 0), 10), platform::AudioError);
}

} // namespace
