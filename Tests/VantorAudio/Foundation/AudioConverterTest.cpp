#include "VantorAudio/Foundation/AudioConverter.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Tests/Support/Environment.h"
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

double largestDifference(std::span<const float> a, std::span<const float> b) {
    double largest = std::abs(double(a.size()) - double(b.size())) > 2 ? 99 : 0;
    for (std::size_t i = 200; i + 200 < std::min(a.size(), b.size()); ++i)
        largest = std::max(largest, double(std::abs(a[i] - b[i])));
    return largest;
}

std::int16_t sampleAt(const std::string& wav, std::size_t index) {
    std::int16_t value;
    std::memcpy(&value, wav.data() + 44 + 2 * index, 2);
    return value;
}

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
        files::write(folder / "tone.wav", AudioWAV::data(samples, rate, false));
        EXPECT_LT(largestDifference(converter.resampleAudioFile(folder / "tone.wav"), tone(16000, 1.5)),
                  0.01);
    }
    EXPECT_THAT(converter.resample({3, 4}, 16000), ElementsAre(3, 4));
    EXPECT_TRUE(converter.resample({}, 44100).empty());
    EXPECT_THROW(converter.resample({3, 4}, 0), AudioConverterError);
}

TEST(AudioConverter, AveragesChannels) {
    AVAudioPCMBuffer buffer(AVAudioFormat::standard(48000, 3), 7);
    buffer.setFrameLength(7);
    for (std::size_t i = 0; i < 7; ++i)
        for (std::size_t c = 0; c < 3; ++c) buffer.floatChannelData(c)[i] = float(i * c);
    EXPECT_THAT(AudioConverter().resampleBuffer(buffer), ElementsAre(0, 3));
    EXPECT_THAT(AudioConverter().convertBuffer(buffer, AVAudioFormat::standard(48000, 1)),
                ElementsAre(0, 1, 2, 3, 4, 5, 6));

    AVAudioPCMBuffer stereo(AVAudioFormat::standard(16000, 2), 2);
    stereo.setFrameLength(2);
    stereo.floatChannelData(0)[1] = 1;
    EXPECT_THAT(AudioConverter().resampleBuffer(stereo), ElementsAre(0, 0.5));
}

TEST(AudioWAV, ClipsSamples) {
    const std::string wav = AudioWAV::data(std::vector{0.5f, -2.0f, 1.5f}, 16000, false);
    EXPECT_EQ(wav.size(), 50u);
    EXPECT_EQ(wav[4], 42);
    EXPECT_THAT((std::vector{sampleAt(wav, 0), sampleAt(wav, 1), sampleAt(wav, 2)}),
                ElementsAre(16383, -32767, 32767));
    EXPECT_EQ(sampleAt(AudioWAV::data(std::vector{0.5f, -1.0f}, 16000, true), 0), 16383);
    EXPECT_EQ(sampleAt(AudioWAV::data(std::vector{0.25f, -0.5f}, 16000, true), 1), -32767);
    EXPECT_EQ(sampleAt(AudioWAV::data(std::vector{NAN}, 16000, false), 0), 32767);
}

TEST(PcmWavLayout, FindsTheSamplesBetweenOtherChunks) {
    const std::string head = "RIFF....WAVE";
    const std::string wav = AudioWAV::data(std::vector<float>(4, 0.5f), 16000, false);
    const std::string format = wav.substr(12, 24), samples = wav.substr(44);
    const std::string list = chunk("LIST", 5, "12345" + std::string(1, '\0'));
    std::string extensible = format.substr(8) + std::string(24, '\0');
    extensible[0] = extensible[1] = '\xfe';
    extensible[1] = '\xff';
    extensible[24] = 1;

    const auto parse = [&](const std::string& chunks) {
        return PcmWavLayout::parse(head + chunks, head.size() + chunks.size(), 16000);
    };
    EXPECT_EQ(parse(format + list + chunk("data", 8, samples)), (PcmWavLayout{58, 4}));
    EXPECT_EQ(parse(format + chunk("data", 0xFFFFFFFF, samples)), (PcmWavLayout{44, 4}));
    EXPECT_EQ(parse(chunk("fmt ", 40, extensible) + chunk("data", 8, samples)), (PcmWavLayout{68, 4}));
    EXPECT_EQ(parse(chunk("fmt ", 18, extensible.substr(0, 18)) + chunk("data", 8, samples)), std::nullopt);
    EXPECT_EQ(parse(chunk("data", 8, samples) + format), std::nullopt);
    EXPECT_EQ(parse(format), std::nullopt);
    EXPECT_EQ(parse(chunk("fmt ", 16, "short")), std::nullopt);
    EXPECT_EQ(parse(format + chunk("data", 0, samples)), std::nullopt) << "converted: the sound may be there";
    EXPECT_EQ(PcmWavLayout::parse(wav, wav.size(), 8000), std::nullopt);
    EXPECT_EQ(PcmWavLayout::parse(wav.substr(0, 44), wav.size(), 16000), (PcmWavLayout{44, 4}));
}

TEST(AudioSampleSource, CopiesAvailableSamples) {
    std::vector<float> samples(100);
    for (std::size_t i = 0; i < 100; ++i) samples[i] = float(i) / 2;
    samples[99] = NAN;
    const ArrayAudioSampleSource source(samples);
    const struct {
        std::int64_t offset;
        std::size_t copied;
        float first;
    } cases[] = {{-5, 10, 0}, {95, 5, 47.5f}, {99, 1, 0}, {100, 0, -1}, {INT64_MAX, 0, -1}};
    for (const auto& c : cases) {
        std::vector<float> destination(10, -1);
        source.copySamples(destination, c.offset);
        EXPECT_EQ(std::count(destination.begin(), destination.end(), -1.0f), 10 - std::int64_t(c.copied));
        EXPECT_EQ(destination[0], c.first);
    }
}

TEST(AudioSourceFactory, ReadsSuitableFilesInPlaceAndConvertsOthers) {
    const platform::TemporaryFolder folder, temporary;
    const test::ScopedEnvironment variable("TMPDIR", temporary.path().string());
    const auto samples = tone(16000, 1.5);
    files::write(folder / "tone.WAV", AudioWAV::data(samples, 16000, false));
    files::copy(folder / "tone.WAV", folder / "cut.wav");
    const auto read = [&](int rate) {
        const auto source = AudioSourceFactory::makeDiskBackedSource(folder / "tone.WAV", rate).source;
        EXPECT_TRUE(files::list(temporary.path()).empty());
        std::vector<float> all(std::size_t(source->sampleCount()));
        source->copySamples(all, 0);
        std::vector<float> end(10);
        source->copySamples(end, source->sampleCount() - 10);
        EXPECT_TRUE(std::equal(end.begin(), end.end(), all.end() - 10));
        return all;
    };
    EXPECT_LT(largestDifference(read(16000), samples), 1e-4);
    EXPECT_LT(largestDifference(read(8000), tone(8000, 1.5)), 0.01);

    auto unfinished = AudioWAV::data(samples, 16000, false);
    unfinished.replace(40, 4, 4, '\0');
    files::write(folder / "tone.WAV", unfinished);
    EXPECT_LT(largestDifference(read(16000), samples), 1e-4);

    const auto source = AudioSourceFactory::makeDiskBackedSource(folder / "cut.wav", 16000).source;
    std::filesystem::resize_file(folder / "cut.wav", 20000);
    std::vector<float> window(8000);
    source->copySamples(window, 0);
    EXPECT_THROW(source->copySamples(window, 8000), AudioSourceError);

    files::write(folder / "no.mp3", "this is no sound");
    for (const char* name : {"no.mp3", "none.wav", "none.flac"}) {
        try {
            AudioSourceFactory::makeDiskBackedSource(folder / name, 16000);
            ADD_FAILURE() << name;
        } catch (const AudioSourceError& error) {
            EXPECT_THAT(error.what(),
                        testing::StartsWith("Processing failed: Streaming audio source creation"));
        }
    }
    const platform::Cancellation cancellation;
    cancellation.cancel();
    const platform::CancellationScope scope(cancellation);
    EXPECT_THROW(read(8000), platform::CancellationError);
    EXPECT_TRUE(files::list(temporary.path()).empty());
}
