#include "VantorAudio/Foundation/AudioConverter.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/Failure.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

using namespace vantor;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using testing::ElementsAre;
namespace files = platform::files;

namespace {

std::vector<float> tone(double rate, double seconds, double hertz = 440) {
    std::vector<float> samples(std::size_t(rate * seconds));
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = float(0.5 * std::sin(2 * M_PI * hertz * double(i) / rate));
    return samples;
}

/// Returns the largest difference between two samples at the same time, or infinity if the lengths differ by
/// more than two samples.
double largestDifference(std::span<const float> a, std::span<const float> b) {
    if (std::abs(double(a.size()) - double(b.size())) > 2) return INFINITY;
    constexpr std::size_t edge = 200; // here, resampled sound is mixed with the silence around it
    double largest = 0;
    for (std::size_t i = edge; i + edge < std::min(a.size(), b.size()); ++i)
        largest = std::max(largest, double(std::abs(a[i] - b[i])));
    return largest;
}

constexpr std::size_t wavHeaderSize = 44;

std::int16_t sampleAt(const std::string& wav, std::size_t index) {
    std::int16_t value;
    std::memcpy(&value, wav.data() + wavHeaderSize + 2 * index, 2);
    return value;
}

/// Returns a part of a WAV file. `size` is the length that it states, which may be wrong.
std::string chunk(const std::string& id, std::uint32_t size, const std::string& body) {
    return id + std::string(reinterpret_cast<const char*>(&size), 4) + body;
}

} // namespace

TEST(AudioConverter, ResamplesArraysAndFilesAlike) {
    const platform::TemporaryFolder folder;
    const AudioConverter converter;
    for (const double rate : {48000.0, 8000.0, 44100.0}) {
        const auto samples = tone(rate, 1.5);
        EXPECT_LT(largestDifference(converter.resample(samples, rate), tone(16000, 1.5)), 0.01) << rate;
        files::write(folder / "tone.wav", AudioWAV::data(samples, rate, /*normalize=*/false));
        EXPECT_LT(largestDifference(converter.resampleAudioFile(folder / "tone.wav"), tone(16000, 1.5)),
                  0.01);
    }
    EXPECT_THAT(converter.resample({3, 4}, 16000), ElementsAre(3, 4));
    EXPECT_TRUE(converter.resample({}, 44100).empty());
    EXPECT_THROW(converter.resample({3, 4}, 0), AudioConverterError);
}

TEST(AudioConverter, AveragesChannels) {
    // The three channels contain 0, i and 2 * i, so their mean is i.
    AVAudioPCMBuffer buffer(AVAudioFormat::standard(48000, 3), 7);
    buffer.setFrameLength(7);
    for (std::size_t i = 0; i < 7; ++i)
        for (std::size_t channel = 0; channel < 3; ++channel)
            buffer.floatChannelData(channel)[i] = float(i * channel);
    EXPECT_THAT(AudioConverter().convertBuffer(buffer, AVAudioFormat::standard(48000, 1)),
                ElementsAre(0, 1, 2, 3, 4, 5, 6));
    EXPECT_THAT(AudioConverter().resampleBuffer(buffer), ElementsAre(0, 3))
        << "one for every three samples; the seventh is left over";

    AVAudioPCMBuffer stereo(AVAudioFormat::standard(16000, 2), 2);
    stereo.setFrameLength(2);
    stereo.floatChannelData(0)[1] = 1;
    EXPECT_THAT(AudioConverter().resampleBuffer(stereo), ElementsAre(0, 0.5));
}

TEST(AudioWAV, ClipsOrNormalizesSamples) {
    constexpr bool normalize = true;
    constexpr int loudest = 32767; // stands for 1
    const std::string wav = AudioWAV::data(std::vector{0.5f, -2.0f, 1.5f}, 16000, !normalize);
    EXPECT_EQ(wav.size(), wavHeaderSize + 3 * 2);
    EXPECT_EQ(std::size_t(wav[4]), wav.size() - 8) << "the number of bytes after this field";
    EXPECT_THAT((std::vector{sampleAt(wav, 0), sampleAt(wav, 1), sampleAt(wav, 2)}),
                ElementsAre(loudest / 2, -loudest, loudest));
    EXPECT_EQ(sampleAt(AudioWAV::data(std::vector{0.5f, -1.0f}, 16000, normalize), 0), loudest / 2);
    EXPECT_EQ(sampleAt(AudioWAV::data(std::vector{0.25f, -0.5f}, 16000, normalize), 1), -loudest);
    EXPECT_EQ(sampleAt(AudioWAV::data(std::vector{NAN}, 16000, !normalize), 0), loudest)
        << "counts as too loud";
}

TEST(PcmWavLayout, FindsTheSamplesBetweenOtherChunks) {
    const std::string head = "RIFF....WAVE";
    const std::string wav = AudioWAV::data(std::vector<float>(4, 0.5f), 16000, /*normalize=*/false);
    const std::string description = wav.substr(20, 16), samples = wav.substr(wavHeaderSize);
    const std::string format = chunk("fmt ", 16, description), data = chunk("data", 8, samples);
    const std::string list = chunk("LIST", 5, "12345" + std::string(1, '\0')); // padded to an even length
    // A description begins with the encoding. In an extensible one, that is 0xFFFE, and the actual encoding
    // follows at byte 24.
    const std::string encoding = description.substr(0, 2), otherFields = description.substr(2);
    const std::string extensible =
        "\xfe\xff" + otherFields + std::string(8, '\0') + encoding + std::string(14, '\0');

    const auto parse = [&](const std::string& chunks) {
        return PcmWavLayout::parse(head + chunks, head.size() + chunks.size(), 16000);
    };
    const auto foundAfter = [&](const std::string& chunks) {
        constexpr std::size_t nameAndSize = 8; // of the chunk with the samples
        return PcmWavLayout{.dataOffset = head.size() + chunks.size() + nameAndSize, .sampleCount = 4};
    };
    EXPECT_EQ(parse(format + list + data), foundAfter(format + list));
    EXPECT_EQ(parse(format + chunk("data", 0xFFFFFFFF, samples)), foundAfter(format));
    const std::string extensibleFormat = chunk("fmt ", 40, extensible);
    EXPECT_EQ(parse(extensibleFormat + data), foundAfter(extensibleFormat));
    EXPECT_EQ(parse(chunk("fmt ", 18, extensible.substr(0, 18)) + data), std::nullopt)
        << "it ends before the actual encoding";
    EXPECT_EQ(parse(data + format), std::nullopt);
    EXPECT_EQ(parse(format), std::nullopt);
    EXPECT_EQ(parse(chunk("fmt ", 16, "short")), std::nullopt);
    EXPECT_EQ(parse(format + chunk("data", 0, samples)), std::nullopt)
        << "a live recorder hasn't finished it";
    EXPECT_EQ(PcmWavLayout::parse(wav, wav.size(), 8000), std::nullopt);
    EXPECT_EQ(PcmWavLayout::parse(wav.substr(0, wavHeaderSize), wav.size(), 16000), foundAfter(format));
}

TEST(AudioSampleSource, CopiesAvailableSamples) {
    std::vector<float> samples(100);
    for (std::size_t i = 0; i < 100; ++i) samples[i] = float(i) / 2;
    samples[99] = NAN;
    const ArrayAudioSampleSource source(samples);
    constexpr float untouched = -1;
    const struct {
        std::int64_t offset, copiedCount;
        float first;
    } cases[] = {{.offset = -5, .copiedCount = 10, .first = samples[0]}, // counts as 0
                 {.offset = 95, .copiedCount = 5, .first = samples[95]},
                 {.offset = 99, .copiedCount = 1, .first = 0}, // NaN becomes silence
                 {.offset = 100, .copiedCount = 0, .first = untouched},
                 {.offset = INT64_MAX, .copiedCount = 0, .first = untouched}};
    for (const auto& c : cases) {
        std::vector<float> destination(10, untouched);
        source.copySamples(destination, c.offset);
        EXPECT_EQ(std::count(destination.begin(), destination.end(), untouched), 10 - c.copiedCount);
        EXPECT_EQ(destination[0], c.first);
    }
}

TEST(AudioSourceFactory, ReadsSuitableFilesInPlaceAndConvertsOthers) {
    const platform::TemporaryFolder folder, temporary;
    const test::ScopedEnvironment variable("TMPDIR", temporary.path().string());
    const auto samples = tone(16000, 1.5);
    files::write(folder / "tone.WAV", AudioWAV::data(samples, 16000, /*normalize=*/false));
    const auto read = [&](int rate) {
        const auto source = AudioSourceFactory::makeDiskBackedSource(folder / "tone.WAV", rate).source;
        EXPECT_TRUE(files::list(temporary.path()).empty()) << "a converted file has no name while it is open";
        std::vector<float> all(std::size_t(source->sampleCount()));
        source->copySamples(all, 0);
        std::vector<float> end(10);
        source->copySamples(end, source->sampleCount() - 10);
        EXPECT_TRUE(std::equal(end.begin(), end.end(), all.end() - 10));
        return all;
    };
    EXPECT_LT(largestDifference(read(16000), samples), 1e-4);
    EXPECT_LT(largestDifference(read(8000), tone(8000, 1.5)), 0.01);

    // Live recorders write the number of bytes, at the end of the header, when they finish.
    auto unfinished = AudioWAV::data(samples, 16000, /*normalize=*/false);
    std::fill_n(unfinished.begin() + wavHeaderSize - 4, 4, '\0');
    files::write(folder / "tone.WAV", unfinished);
    EXPECT_LT(largestDifference(read(16000), samples), 1e-4);

    const platform::Cancellation cancellation;
    cancellation.cancel();
    const platform::CancellationScope scope(cancellation);
    EXPECT_THROW(read(8000), platform::CancellationError);
    EXPECT_TRUE(files::list(temporary.path()).empty());
}

TEST(AudioSourceFactory, ReportsSamplesThatWereCutOff) {
    const platform::TemporaryFolder folder;
    const platform::Path file = folder / "tone.wav";
    files::write(file, AudioWAV::data(tone(16000, 1.5), 16000, /*normalize=*/false));
    const auto source = AudioSourceFactory::makeDiskBackedSource(file, 16000).source;
    std::filesystem::resize_file(file, wavHeaderSize + 10'000 * sizeof(std::int16_t));
    std::vector<float> window(8000);
    source->copySamples(window, /*offset=*/0);
    EXPECT_THROW(source->copySamples(window, /*offset=*/8000), AudioSourceError) << "only 2000 are left";
}

TEST(AudioSourceFactory, RejectsFilesWithoutSound) {
    const platform::TemporaryFolder folder;
    files::write(folder / "text.mp3", "this is no sound");
    for (const char* name : {"text.mp3", "missing.wav", "missing.flac"}) {
        const auto open = [&] { AudioSourceFactory::makeDiskBackedSource(folder / name, 16000); };
        EXPECT_THAT(test::failure<AudioSourceError>(open),
                    testing::StartsWith("Processing failed: Streaming audio source creation"))
            << name;
    }
}
