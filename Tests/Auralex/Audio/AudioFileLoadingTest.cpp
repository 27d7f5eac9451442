#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Models/WhisperError.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Auralex/LogRecorder.h"
#include "Tests/Support/WaveFile.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>

using namespace auralex;
using test::writeWave;
using testing::ElementsAre;

namespace {

constexpr std::int64_t samplesPerSecond = 16'000, maxChunkLength = 30 * samplesPerSecond;

/// Returns a tone of 440 Hz with its own level in each channel.
std::vector<float> tone(double seconds, int rate, const std::vector<float>& levels = {0.5f}) {
    std::vector<float> samples;
    for (int frame = 0; frame < std::lround(seconds * rate); ++frame)
        for (const float level : levels)
            samples.push_back(level *
                              static_cast<float>(std::sin(2 * std::numbers::pi * 440 * frame / rate)));
    return samples;
}

/// Returns the greatest difference, except at the ends, where a conversion includes surrounding silence.
float distance(const std::vector<float>& samples, const std::vector<float>& expected) {
    EXPECT_EQ(samples.size(), expected.size());
    float greatest = 0;
    for (std::size_t i = 200; i + 200 < std::min(samples.size(), expected.size()); ++i)
        greatest = std::max(greatest, std::abs(samples[i] - expected[i]));
    return greatest;
}

template<class Work>
std::string failure(Work&& work) {
    try {
        work();
    } catch (const WhisperError& error) {
        EXPECT_EQ(error.kind, WhisperError::Case::loadAudioFailed);
        return error.what();
    }
    return "none";
}

class AudioFileLoadingTest : public testing::Test {
protected:
    /// Writes alternately 1 s of loud sound and 0.5 s of silence. All loud samples are different.
    std::vector<float> writeSpeech(double seconds) const {
        constexpr float smallestDifference = 0x1p-24f; // between floats from 0.5 to 1
        std::vector<float> samples(static_cast<std::size_t>(seconds * samplesPerSecond));
        for (std::size_t i = 0; i < samples.size(); ++i)
            if (i % (samplesPerSecond * 3 / 2) < samplesPerSecond)
                samples[i] = 0.5f + static_cast<float>(i) * smallestDifference;
        writeWave(folder / "speech.wav", samples, 16'000);
        return samples;
    }

    static constexpr double wholeFile = 120; ///< in seconds; no file in these tests is longer
    /// Reads the speech in pieces of this length, which are then cut into chunks.
    StreamReader<IncrementalFileChunk> stream(double pieceSeconds, int maxBufferedChunks = 100) const {
        return AudioProcessor::loadFileIncrementally(folder / "speech.wav", {}, pieceSeconds,
                                                     maxBufferedChunks, maxChunkLength);
    }

    platform::TemporaryFolder folder;
};

} // namespace

TEST_F(AudioFileLoadingTest, KeepsSamplesThatNeedNoResampling) {
    const auto samples = writeSpeech(70);
    EXPECT_EQ(AudioProcessor::loadAudioAsFloatArray(folder / "speech.wav"), samples);

    const auto loadedSeconds = [&](double start, std::optional<double> end) {
        const auto loaded = AudioProcessor::loadAudioAsFloatArray(folder / "speech.wav", {}, start, end);
        EXPECT_TRUE(
            std::equal(loaded.begin(), loaded.end(),
                       samples.begin() + static_cast<int>(std::clamp(start, 0.0, 70.0) * samplesPerSecond)));
        return double(loaded.size()) / samplesPerSecond;
    };
    EXPECT_EQ(loadedSeconds(2.5, 4), 1.5);
    EXPECT_EQ(loadedSeconds(69, 100), 1);
    EXPECT_EQ(loadedSeconds(0.5, std::nullopt), 69.5);
    EXPECT_EQ(loadedSeconds(4, 4), 0);
    EXPECT_EQ(loadedSeconds(4, 2), 0);
    EXPECT_EQ(loadedSeconds(4, 4.00001), 0) << "less than a sample";
    EXPECT_EQ(loadedSeconds(70, std::nullopt), 0);
    EXPECT_EQ(loadedSeconds(1e300, std::nullopt), 0);
}

TEST_F(AudioFileLoadingTest, ConvertsRateAndChannelsWithoutSeams) {
    // Longer than the part that is read at once.
    writeWave(folder / "stereo.wav", tone(62, 44'100, {0.5f, 0.25f}), 44'100, 2);
    const auto load = [&](const AudioProcessor::ChannelMode& mode) {
        return AudioProcessor::loadAudioAsFloatArray(folder / "stereo.wav", mode);
    };
    EXPECT_LT(distance(load({}), tone(62, 16'000)), 0.001);
    EXPECT_LT(distance(load(AudioInputOptions::SpecificChannel{1}), tone(62, 16'000, {0.25f})), 0.001);
    const auto nothing =
        AudioProcessor::loadAudioAsFloatArray(folder / "stereo.wav", {}, /*startTime=*/4, /*endTime=*/4);
    EXPECT_TRUE(nothing.empty());

    writeWave(folder / "narrow.wav", tone(1, 8'000), 8'000);
    EXPECT_LT(distance(AudioProcessor::loadAudioAsFloatArray(folder / "narrow.wav"), tone(1, 16'000)), 0.001);
}

TEST_F(AudioFileLoadingTest, UnreadableFilesDoNotAffectOthers) {
    writeWave(folder / "a.wav", {0.25f}, 16'000);
    writeWave(folder / "c.wav", {0.5f, 0.5f}, 16'000);
    platform::files::write(folder / "d.wav", "no audio");
    const auto outcomes =
        AudioProcessor::loadAudio({folder / "a.wav", folder / "b.wav", folder / "c.wav", folder / "d.wav"});
    ASSERT_EQ(outcomes.size(), 4u);
    EXPECT_THAT(outcomes[0].get(), ElementsAre(0.25f));
    EXPECT_EQ(failure([&] { outcomes[1].get(); }),
              "Resource path does not exist " + (folder / "b.wav").string());
    EXPECT_EQ(outcomes[2].get().size(), 2u);
    EXPECT_THROW(outcomes[3].get(), platform::AudioError);
}

TEST_F(AudioFileLoadingTest, AppendsToABufferOnlyWhatFits) {
    writeWave(folder / "a.wav", {0.25f, 0.5f, 0.75f}, 16'000);
    const platform::AVAudioPCMBuffer loaded = AudioProcessor::loadAudio(folder / "a.wav");
    const platform::AVAudioPCMBuffer otherRate({44'100, 1}, 1);
    platform::AVAudioPCMBuffer all(loaded.format(), /*frameCapacity=*/4);
    const auto append = [&](const auto& source, std::size_t firstFrame, std::size_t frameCount) {
        return AudioProcessor::appendContents(all, source, firstFrame, frameCount);
    };
    EXPECT_TRUE(append(loaded, /*firstFrame=*/1, /*frameCount=*/2));
    EXPECT_FALSE(append(loaded, /*firstFrame=*/2, /*frameCount=*/2)) << "the source has only three frames";
    EXPECT_FALSE(append(otherRate, 0, 0));
    EXPECT_TRUE(append(loaded, /*firstFrame=*/0, /*frameCount=*/3));
    const std::vector<float> samples = all.mean(); // of a single channel
    EXPECT_THAT(samples, ElementsAre(0.5f, 0.75f, 0.25f, 0.5f)) << "the last frame didn't fit any more";
}

TEST_F(AudioFileLoadingTest, StreamsAFileInContiguousChunks) {
    const auto samples = writeSpeech(100);
    // One piece, pieces that end anywhere, and pieces that end with the file.
    for (const double pieceSeconds : {wholeFile, 7.3, 50.0}) {
        auto reader = stream(pieceSeconds);
        std::vector<float> joined;
        while (const auto chunk = reader.next()) {
            const auto& sound = chunk->audioChunk;
            EXPECT_EQ(sound.seekOffsetIndex, std::ssize(joined));
            EXPECT_LE(sound.audioSamples.size(), maxChunkLength);
            EXPECT_TRUE(joined.empty() || joined.back() == 0) << "cut in a word";
            joined.insert(joined.end(), sound.audioSamples.begin(), sound.audioSamples.end());
        }
        EXPECT_EQ(joined, samples);
    }
    writeWave(folder / "speech.wav", {}, 16'000);
    EXPECT_FALSE(stream(wholeFile).next());
}

TEST_F(AudioFileLoadingTest, WaitsUntilChunksAreConsumed) {
    writeSpeech(100);
    std::vector<IncrementalFileChunk> chunks;
    {
        auto reader = stream(wholeFile, /*maxBufferedChunks=*/1);
        const auto nextChunkArrives = [&] {
            const platform::Task<bool> next([reader]() mutable { return reader.next().has_value(); });
            const bool arrived = next.waitFor(0.2);
            next.cancel();
            next.wait();
            return arrived;
        };
        chunks.push_back(*reader.next());
        EXPECT_FALSE(nextChunkArrives());
        chunks.back().completionSignal();
        chunks.back().completionSignal(); // has no further effect
        chunks.push_back(*reader.next());
        EXPECT_FALSE(nextChunkArrives());
    }
    platform::waitForAllTasks(); // Reading ends even while it waits for a chunk to be consumed.
    EXPECT_GT(chunks.back().audioChunk.audioSamples.size(), samplesPerSecond)
        << "a chunk outlives its stream";
}

TEST_F(AudioFileLoadingTest, ReportsInvalidArgumentsAndUnreadableFiles) {
    writeSpeech(1);
    struct Arguments {
        const char* file = "speech.wav";
        double pieceSeconds = wholeFile; ///< how much is read at a time, before it is cut into chunks
        int maxBufferedChunks = 2;
        std::int64_t chunkLength = maxChunkLength; ///< the most that a chunk may have, in samples
    };
    const auto refusal = [&](const Arguments& given) {
        return failure([&] {
            AudioProcessor::loadFileIncrementally(folder / given.file, {}, given.pieceSeconds,
                                                  given.maxBufferedChunks, given.chunkLength);
        });
    };
    // This message means the pieces, although it speaks of chunks. It is the same even for infinity.
    for (const double seconds : {0.0, -1.0, std::numeric_limits<double>::infinity(), std::nan("")})
        EXPECT_EQ(refusal({.pieceSeconds = seconds}), "Incremental chunk duration must be greater than 0");
    EXPECT_EQ(refusal({.maxBufferedChunks = 0}), "Incremental chunk buffer size must be greater than 0");
    EXPECT_EQ(refusal({.chunkLength = samplesPerSecond}),
              "Incremental chunk length must be greater than 1 second");
    EXPECT_EQ(refusal({.file = "none.wav"}),
              "Audio file not found at path: " + (folder / "none.wav").string());

    const LogRecorder log(tensyl::Logging::LogLevel::error);
    platform::files::write(folder / "speech.wav", "no audio");
    EXPECT_THROW(stream(wholeFile).next(), platform::AudioError);
    ASSERT_FALSE(log.texts().empty());
    EXPECT_THAT(log.texts().front(), testing::StartsWith("Error loading audio file incrementally: "));
}
