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

/// Returns the samples first … last.
std::vector<float> run(int first, int last) {
    std::vector<float> samples;
    for (int i = first; i <= last; ++i) samples.push_back(float(i));
    return samples;
}

std::vector<float> joined(std::vector<float> a, const std::vector<float>& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

/// Returns settings for ten samples per second, and chunks of one second that advance by half a second.
AudioStream::Settings slow(Startup startup, Chunking chunking = Chunking::useFixedSkip) {
    return {.chunkDuration = 1,
            .chunkSkip = 0.5,
            .chunkingStrategy = chunking,
            .startupStrategy = startup,
            .sampleRate = 10};
}

std::vector<Chunk> chunksOf(AudioStream& stream) {
    std::vector<Chunk> chunks;
    while (auto chunk = stream.readChunkIfAvailable()) chunks.push_back(*chunk);
    return chunks;
}

} // namespace

TEST(AudioStream, FollowsTheStartupStrategy) {
    AudioStream silent(slow(Startup::startSilent));
    silent.write(run(1, 5));
    EXPECT_THAT(chunksOf(silent), ElementsAre(Chunk{joined(std::vector<float>(5), run(1, 5)), -0.5}));

    AudioStream growing(slow(Startup::rampUpChunkSize));
    growing.write(run(1, 10));
    EXPECT_THAT(chunksOf(growing), ElementsAre(Chunk{run(1, 5), 0}, Chunk{run(1, 10), 0}));
}

TEST(AudioStream, FollowsTheChunkingStrategy) {
    AudioStream all(slow(Startup::waitForFullChunk));
    all.write(run(1, 25));
    EXPECT_THAT(chunksOf(all), ElementsAre(Chunk{run(11, 20), 1}, Chunk{run(16, 25), 1.5}));
    AudioStream recent(slow(Startup::waitForFullChunk, Chunking::useMostRecent));
    recent.write(run(1, 25));
    EXPECT_THAT(chunksOf(recent), ElementsAre(Chunk{run(16, 25), 1.5}));
}

TEST(AudioStream, TimestampsCreateGapsAndOverlaps) {
    AudioStream late(slow(Startup::waitForFullChunk));
    late.write(run(1, 5));
    late.write(run(6, 8), 1.0);
    EXPECT_THAT(chunksOf(late), ElementsAre(Chunk{joined(run(1, 5), {0, 0, 6, 7, 8}), 0}));
    AudioStream early(slow(Startup::waitForFullChunk));
    early.write(run(1, 8));
    early.write(run(9, 12), 1.0);
    EXPECT_THAT(chunksOf(early), ElementsAre(Chunk{joined(run(1, 6), run(9, 12)), 0}));

    // However wrong the time is, the newest samples are kept, and nothing outside the buffer is touched.
    for (const double time : {1e300, -1e300, 1e6, -3.0, 0.1, double(NAN)}) {
        AudioStream stream(slow(Startup::waitForFullChunk));
        stream.write(run(1, 7));
        stream.write(run(8, 40), time);
        const auto chunks = chunksOf(stream);
        ASSERT_FALSE(chunks.empty()) << time;
        EXPECT_EQ(chunks.back().samples.back(), 40) << time;
    }
}

TEST(AudioStream, BuffersOfAnyFormatAreOneSignal) {
    AudioStream stream({.startupStrategy = Startup::waitForFullChunk});
    constexpr std::size_t length = 1024; // not a whole number of samples at 16 kHz
    std::vector<float> heard;
    std::size_t written = 0;
    for (const bool hasTimes : {false, true}) {
        for (int i = 0; i < 30 * 44100; i += length) {
            platform::AVAudioPCMBuffer stereo(platform::AVAudioFormat::standard(44100, 2), length);
            stereo.setFrameLength(length);
            for (std::size_t frame = 0; frame < length; ++frame) {
                const auto phase = 2 * M_PI * 300 * double(written + frame) / 44100;
                for (std::size_t channel = 0; channel < 2; ++channel)
                    stereo.floatChannelData(channel)[frame] = float(std::sin(phase) * double(channel));
            }
            written += length;
            stream.write(stereo, hasTimes ? std::optional(double(written) / 44100) : std::nullopt);
            while (const auto chunk = stream.readChunkIfAvailable()) {
                EXPECT_DOUBLE_EQ(chunk->startTime, double(heard.size()) / 16000);
                heard = joined(std::move(heard), chunk->samples);
            }
        }
    }
    EXPECT_GT(heard.size() + 16100, written * 160 / 441) << "but for the chunk that is not full";
    float worst = 0;
    for (std::size_t i = 200; i < heard.size(); ++i)
        worst = std::max(worst, std::abs(heard[i] - float(std::sin(2 * M_PI * 300 * double(i) / 16000) / 2)));
    EXPECT_LT(worst, 0.001f);
}

TEST(AudioStream, DeliversToItsCallback) {
    AudioStream stream(slow(Startup::waitForFullChunk));
    std::vector<double> starts;
    stream.bind([&](const Chunk& chunk) {
        starts.push_back(chunk.startTime);
        if (starts.size() == 2) stream.unbind();
    });
    for (int i = 0; i < 5; ++i) stream.write(run(1, 5));
    EXPECT_THAT(starts, ElementsAre(0, 0.5));
    EXPECT_TRUE(stream.hasNewChunk());

    std::atomic<int> chunks = 0;
    stream.bindDetached([&](const Chunk&) { ++chunks; });
    stream.write(run(1, 5));
    platform::waitForAllTasks();
    EXPECT_GE(chunks, 1);
}

TEST(AudioStream, RejectsInvalidSizes) {
    const auto failure = [](double duration, double skip, std::optional<double> capacity) {
        try {
            AudioStream({.chunkDuration = duration, .chunkSkip = skip, .bufferCapacitySeconds = capacity});
        } catch (const AudioStreamError& error) {
            return std::optional(error.kind);
        }
        return std::optional<AudioStreamError::Case>();
    };
    using Case = AudioStreamError::Case;
    EXPECT_EQ(failure(1, 0, {}), Case::invalidChunkSkip);
    EXPECT_EQ(failure(1, 1.5, {}), Case::invalidChunkSkip);
    EXPECT_EQ(failure(0.00001, 0.00001, {}), Case::invalidChunkDuration);
    EXPECT_EQ(failure(NAN, 1, {}), Case::invalidChunkDuration);
    EXPECT_EQ(failure(1, 0.5, 0.5), Case::bufferTooSmall);
    EXPECT_EQ(failure(1, 0.5, {}), std::nullopt);
}

TEST(AudioBuffer, ReturnsTheOldestSamplesFirst) {
    AudioBuffer buffer(4);
    buffer.append(run(1, 3));
    EXPECT_THROW(buffer.append(run(4, 5)), AudioStreamError);
    EXPECT_EQ(buffer.utilization(), 0.75f);
    EXPECT_EQ(buffer.getChunk(2), run(1, 2));
    EXPECT_EQ(buffer.getChunk(2), std::nullopt);
    EXPECT_EQ(buffer.getChunkWithPartial(2, true), run(3, 3));
    EXPECT_EQ(buffer.getChunkWithPartial(2, true), std::nullopt);
}
