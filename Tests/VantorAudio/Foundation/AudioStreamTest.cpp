#include "VantorAudio/Foundation/AudioStream.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Tasks/Task.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>

using namespace vantor;
using testing::ElementsAre;
using Chunk = AudioStream::Chunk;
using Chunking = AudioStreamChunkingStrategy;
using Startup = AudioStreamStartupStrategy;

namespace {

/// Returns the samples `first`, `first` + 1, … and `last`.
std::vector<float> fromTo(int first, int last) {
    std::vector<float> result;
    for (int i = first; i <= last; ++i) result.push_back(float(i));
    return result;
}

std::vector<float> joined(std::vector<float> a, const std::vector<float>& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

/// Returns settings for ten samples per second, and chunks of one second that advance by half a second.
/// By default, the buffer has room for 15 samples.
AudioStream::Settings settingsWith(Startup startup, Chunking chunking = Chunking::useFixedSkip) {
    return {.chunkDuration = 1,
            .chunkSkip = 0.5,
            .chunkingStrategy = chunking,
            .startupStrategy = startup,
            .sampleRate = 10};
}

/// Returns a chunk that begins at this time, in seconds.
Chunk chunkAt(double startTime, const std::vector<float>& samples) {
    return {.samples = samples, .startTime = startTime};
}

std::vector<Chunk> readChunks(AudioStream& stream) {
    std::vector<Chunk> chunks;
    while (auto chunk = stream.readChunkIfAvailable()) chunks.push_back(*chunk);
    return chunks;
}

} // namespace

TEST(AudioStream, FollowsTheStartupStrategy) {
    AudioStream silent(settingsWith(Startup::startSilent));
    silent.write(fromTo(1, 5));
    EXPECT_THAT(readChunks(silent), ElementsAre(chunkAt(-0.5, joined(std::vector<float>(5), fromTo(1, 5)))));

    AudioStream growing(settingsWith(Startup::rampUpChunkSize));
    growing.write(fromTo(1, 10));
    EXPECT_THAT(readChunks(growing), ElementsAre(chunkAt(0, fromTo(1, 5)), chunkAt(0, fromTo(1, 10))));
}

TEST(AudioStream, FollowsTheChunkingStrategy) {
    AudioStream ordered(settingsWith(Startup::waitForFullChunk, Chunking::useFixedSkip));
    ordered.write(fromTo(1, 25)); // too many for the buffer, so the first 10 are lost
    EXPECT_THAT(readChunks(ordered), ElementsAre(chunkAt(1, fromTo(11, 20)), chunkAt(1.5, fromTo(16, 25))));
    AudioStream recent(settingsWith(Startup::waitForFullChunk, Chunking::useMostRecent));
    recent.write(fromTo(1, 25));
    EXPECT_THAT(readChunks(recent), ElementsAre(chunkAt(1.5, fromTo(16, 25))));
}

TEST(AudioStream, TimestampsCreateGapsAndOverlaps) {
    AudioStream late(settingsWith(Startup::waitForFullChunk));
    late.write(fromTo(1, 5));
    late.write(fromTo(6, 8), /*endTime=*/1.0);
    EXPECT_THAT(readChunks(late), ElementsAre(chunkAt(0, joined(fromTo(1, 5), {0, 0, 6, 7, 8}))));
    AudioStream early(settingsWith(Startup::waitForFullChunk));
    early.write(fromTo(1, 8));
    early.write(fromTo(9, 12), /*endTime=*/1.0);
    EXPECT_THAT(readChunks(early), ElementsAre(chunkAt(0, joined(fromTo(1, 6), fromTo(9, 12)))));

    // However wrong the time is, the newest samples are kept, and nothing outside the buffer is touched.
    for (const double endTime : {1e300, -1e300, 1e6, -3.0, 0.1, double(NAN)}) {
        AudioStream stream(settingsWith(Startup::waitForFullChunk));
        stream.write(fromTo(1, 7));
        stream.write(fromTo(8, 40), endTime);
        const auto chunks = readChunks(stream);
        ASSERT_FALSE(chunks.empty()) << endTime;
        EXPECT_EQ(chunks.back().samples.back(), 40) << endTime;
    }
}

TEST(AudioStream, ConvertsBuffersWithoutSeams) {
    AudioStream stream({.startupStrategy = Startup::waitForFullChunk}); // chunks of a second
    constexpr std::size_t rate = 16000, bufferRate = 44100;
    constexpr std::size_t length = 1024; // of a buffer: not a whole number of samples at 16 kHz
    const auto toneAt = [](double seconds) { return float(std::sin(2 * M_PI * 300 * seconds)); };
    std::vector<float> received;
    std::size_t written = 0; // samples of the buffers
    for (const bool hasTimes : {false, true}) {
        for (std::size_t i = 0; i < 30 * bufferRate; i += length) {
            platform::AVAudioPCMBuffer stereo(platform::AVAudioFormat::standard(bufferRate, 2), length);
            stereo.setFrameLength(length);
            for (std::size_t frame = 0; frame < length; ++frame) // the other channel stays silent
                stereo.floatChannelData(1)[frame] = toneAt(double(written + frame) / bufferRate);
            written += length;
            const double endTime = double(written) / bufferRate;
            stream.write(stereo, hasTimes ? std::optional(endTime) : std::nullopt);
            while (const auto chunk = stream.readChunkIfAvailable()) {
                EXPECT_DOUBLE_EQ(chunk->startTime, double(received.size()) / rate);
                received = joined(std::move(received), chunk->samples);
            }
        }
    }
    constexpr std::size_t incompleteChunk = rate, heldBack = 100; // at most
    EXPECT_GT(received.size() + incompleteChunk + heldBack, written * rate / bufferRate);
    float largestDifference = 0;
    for (std::size_t i = 200; i < received.size(); ++i) { // the beginning is mixed with the silence before it
        const float meanOfChannels = toneAt(double(i) / rate) / 2;
        largestDifference = std::max(largestDifference, std::abs(received[i] - meanOfChannels));
    }
    EXPECT_LT(largestDifference, 0.001f);
}

TEST(AudioStream, DeliversToItsCallback) {
    AudioStream stream(settingsWith(Startup::waitForFullChunk));
    std::vector<double> starts;
    stream.bind([&](const Chunk& chunk) {
        starts.push_back(chunk.startTime);
        if (starts.size() == 2) stream.unbind();
    });
    for (int i = 0; i < 5; ++i) stream.write(fromTo(1, 5));
    EXPECT_THAT(starts, ElementsAre(0, 0.5));
    EXPECT_TRUE(stream.hasNewChunk());

    std::atomic<int> chunks = 0;
    stream.bindDetached([&](const Chunk&) { ++chunks; });
    stream.write(fromTo(1, 5));
    platform::waitForAllTasks();
    EXPECT_GE(chunks, 1);
}

TEST(AudioStream, RejectsInvalidSizes) {
    const auto failure = [](const AudioStream::Settings& settings) {
        try {
            AudioStream stream(settings);
        } catch (const AudioStreamError& error) {
            return std::optional(error.kind);
        }
        return std::optional<AudioStreamError::Case>();
    };
    using Case = AudioStreamError::Case;
    EXPECT_EQ(failure({.chunkDuration = 1, .chunkSkip = 0}), Case::invalidChunkSkip);
    EXPECT_EQ(failure({.chunkDuration = 1, .chunkSkip = 1.5}), Case::invalidChunkSkip);
    EXPECT_EQ(failure({.chunkDuration = 0.00001, .chunkSkip = 0.00001}), Case::invalidChunkDuration);
    EXPECT_EQ(failure({.chunkDuration = NAN, .chunkSkip = 1}), Case::invalidChunkDuration);
    EXPECT_EQ(failure({.chunkDuration = 1, .chunkSkip = 0.5, .bufferCapacitySeconds = 0.5}),
              Case::bufferTooSmall);
    EXPECT_EQ(failure({.chunkDuration = 1, .chunkSkip = 0.5}), std::nullopt);
}

TEST(AudioBuffer, ReturnsTheOldestSamplesFirst) {
    AudioBuffer buffer(/*capacity=*/4);
    buffer.append(fromTo(1, 3));
    EXPECT_THROW(buffer.append(fromTo(4, 5)), AudioStreamError);
    EXPECT_EQ(buffer.utilization(), 0.75f);
    EXPECT_EQ(buffer.getChunk(2), fromTo(1, 2));
    EXPECT_EQ(buffer.getChunk(2), std::nullopt);
    EXPECT_EQ(buffer.getChunkWithPartial(2, /*allowPartial=*/true), fromTo(3, 3));
    EXPECT_EQ(buffer.getChunkWithPartial(2, /*allowPartial=*/true), std::nullopt);
}
