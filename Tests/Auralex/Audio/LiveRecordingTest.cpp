#include "Auralex/Audio/AudioProcessor.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Auralex/LogRecorder.h"
#include "Tests/Support/PrivateSoundServer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>

using namespace auralex;
using testing::Each;

namespace {

/// Waits until the condition is met. Returns false after half a minute.
template<class Condition>
bool becomes(Condition&& condition) {
    for (int i = 0; i < 3000; ++i) {
        if (condition()) return true;
        platform::sleepSeconds(0.01);
    }
    return false;
}

std::size_t countAt(float level, const std::vector<float>& samples) {
    return static_cast<std::size_t>(std::ranges::count(samples, level));
}

class LiveRecordingTest : public testing::Test {
protected:
    /// Waits for this many samples of exactly this level.
    bool hears(float level, std::size_t count = 1'600) const {
        return becomes([&] { return countAt(level, processor.audioSamples(0)) >= count; });
    }

    test::PrivateSoundServer server;
    std::unique_ptr<test::PrivateSoundServer::Microphone> desk = server.plugInMicrophone("desk", 16'000);
    AudioProcessor processor;
};

} // namespace

TEST_F(LiveRecordingTest, KeepsSamplesAndTheirEnergy) {
    std::vector<float> called;
    processor.startRecordingLive(
        {}, [&](const auto& buffer) { called.insert(called.end(), buffer.begin(), buffer.end()); });
    ASSERT_TRUE(becomes([&] { return processor.audioSampleCount() > 0; })) << "silence, to compare with";
    desk->feed(std::vector<float>(8'000, 0.25f));
    ASSERT_TRUE(hears(0.25f, 8'000));
    processor.stopRecording();
    processor.stopRecording();

    const auto samples = processor.audioSamples(0);
    EXPECT_EQ(called, samples);
    EXPECT_EQ(countAt(0.25f, samples), 8'000u) << "each sample once";
    const auto energy = processor.audioEnergy();
    ASSERT_EQ(energy.size() * 1'600, samples.size());
    EXPECT_EQ(energy.front().rel, 0);
    const auto loudest = std::ranges::max_element(energy, {}, &AudioProcessor::BufferEnergy::avg);
    EXPECT_FLOAT_EQ(loudest->avg, 0.25f);
    EXPECT_EQ(loudest->min, 0.25f);
    EXPECT_NEAR(loudest->rel, 0.92, 0.01);
    EXPECT_EQ(processor.relativeEnergy().size(), energy.size());

    EXPECT_EQ(processor.audioSamples(samples.size() - 10).size(), 10u);
    EXPECT_TRUE(processor.audioSamples(samples.size() + 10).empty());
    processor.purgeAudioSamples(100);
    processor.purgeAudioSamples(200);
    EXPECT_EQ(processor.audioSampleCount(), 100u);
    EXPECT_TRUE(std::equal(samples.end() - 100, samples.end(), processor.audioSamples(0).begin()));
}

TEST_F(LiveRecordingTest, ConvertsTheMicrophonesFormatWithoutSeams) {
    const auto studio = server.plugInMicrophone("studio", 44'100, 2);
    server.control({"set-default-source", "studio"});
    processor.startRecordingLive({}, {});
    ASSERT_TRUE(becomes([&] { return processor.audioSampleCount() > 0; }));
    studio->feed(std::vector<float>(44'100, 0.25f));
    // Steady except at the ends. A converter that got a buffer twice, or restarted, would ring at the seams.
    const auto steady = [&] {
        const auto samples = processor.audioSamples(0);
        return std::ranges::count_if(samples, [](float sample) { return std::abs(sample - 0.25f) < 0.001f; });
    };
    ASSERT_TRUE(becomes([&] { return steady() > 15'500; }));
    studio->wait();
    platform::sleepSeconds(0.3);
    EXPECT_LE(steady(), 16'000);
}

TEST_F(LiveRecordingTest, PausesResumesAndChangesTheMicrophone) {
    const auto head = server.plugInMicrophone("head", 16'000);
    const auto devices = AudioProcessor::getAudioDevices();
    ASSERT_EQ(devices.size(), 2u);
    processor.startRecordingLive(devices[0].id, {});
    desk->feed(std::vector<float>(1'600, 0.125f));
    ASSERT_TRUE(hears(0.125f));
    processor.pauseRecording();

    std::atomic<bool> called = false;
    processor.resumeRecordingLive(devices[1].id, [&](const auto&) { called = true; });
    head->feed(std::vector<float>(1'600, 0.25f));
    ASSERT_TRUE(hears(0.25f));
    EXPECT_TRUE(hears(0.125f)) << "what was heard before stays";

    // Switches back to the first microphone, not to the current one.
    processor.pauseRecording();
    called = false;
    processor.resumeRecordingLive(devices[0].id, {});
    desk->feed(std::vector<float>(1'600, 0.5f));
    ASSERT_TRUE(hears(0.5f));
    EXPECT_TRUE(called) << "the callback stays";

    processor.pauseRecording();
    processor.resumeRecordingLive(devices[0].id, {});
    desk->feed(std::vector<float>(1'600, 0.75f));
    EXPECT_TRUE(hears(0.75f));

    processor.startRecordingLive({}, {});
    const auto samples = processor.audioSamples(0);
    EXPECT_EQ(countAt(0.25f, samples) + countAt(0.75f, samples), 0u) << "a new start forgets";
}

TEST_F(LiveRecordingTest, RecordsSilenceWhileInputIsSuppressed) {
    processor.setInputSuppressed(true);
    processor.startRecordingLive({}, {});
    desk->feed(std::vector<float>(3'200, 0.25f));
    desk->wait();
    ASSERT_TRUE(becomes([&] { return processor.audioSampleCount() >= 8'000; }));
    EXPECT_THAT(processor.audioSamples(0), Each(0));
    EXPECT_THAT(processor.relativeEnergy(), Each(0));
}

TEST_F(LiveRecordingTest, StreamsUntilEitherSideStops) {
    {
        auto stream = processor.startStreamingRecordingLive({});
        EXPECT_EQ(stream.next()->size(), 1'600u);
        processor.stopRecording();
        while (stream.next()) {
        }
    }
    auto stream = std::optional(processor.startStreamingRecordingLive({}));
    auto next = processor.startStreamingRecordingLive({});
    stream.reset(); // it no longer records
    EXPECT_TRUE(next.next() && next.next() && next.next());

    stream = processor.startStreamingRecordingLive({});
    EXPECT_TRUE(stream->next());
    stream.reset();
    const auto count = processor.audioSampleCount();
    platform::sleepSeconds(0.3);
    EXPECT_EQ(processor.audioSampleCount(), count);
}

TEST_F(LiveRecordingTest, ResumesAfterACrashOfTheSoundServer) {
    processor.startRecordingLive({}, {});
    desk->feed(std::vector<float>(1'600, 0.25f));
    ASSERT_TRUE(hears(0.25f));
    EXPECT_FALSE(processor.isRecordingLost());
    server.crash();
    ASSERT_TRUE(becomes([&] { return processor.isRecordingLost(); }));
    EXPECT_THROW(processor.resumeRecordingLive({}, {}), platform::AudioError);

    desk.reset();
    server.restart();
    desk = server.plugInMicrophone("desk", 16'000);
    processor.resumeRecordingLive({}, {});
    desk->feed(std::vector<float>(1'600, 0.5f));
    EXPECT_TRUE(hears(0.5f));
    EXPECT_TRUE(hears(0.25f)) << "what was heard before stays";

    auto stream = processor.startStreamingRecordingLive({});
    EXPECT_TRUE(stream.next());
    desk.reset();
    EXPECT_THROW(while (stream.next()) continue, platform::AudioError);
}

TEST_F(LiveRecordingTest, ReportsUnknownAndMissingMicrophones) {
    const LogRecorder log(tensyl::Logging::LogLevel::error);
    const AudioProcessor::DeviceId unknown = 12'345;
    processor.startRecordingLive(unknown, {});
    desk->feed(std::vector<float>(1'600, 0.25f));
    EXPECT_TRUE(hears(0.25f)) << "by the default microphone";
    ASSERT_FALSE(log.texts().empty());
    EXPECT_THAT(log.texts().front(), testing::StartsWith("Error setting Audio Unit property: "));

    desk.reset();
    EXPECT_THROW(processor.startRecordingLive({}, {}), platform::AudioError);
    EXPECT_EQ(processor.audioSampleCount(), 0u);
    EXPECT_THROW(processor.startStreamingRecordingLive({}).next(), platform::AudioError);
    server.crash();
    EXPECT_TRUE(AudioProcessor::getAudioDevices().empty());
}

TEST_F(LiveRecordingTest, ACallbackMayReplaceItselfWhileTheRecordingStops) {
    std::atomic<bool> called = false;
    processor.startRecordingLive({}, [&](const auto&) {
        called = true;
        platform::sleepSeconds(0.1);
        processor.setAudioBufferCallback({});
    });
    ASSERT_TRUE(becomes([&] { return called.load(); }));
    processor.stopRecording();
    EXPECT_FALSE(processor.audioBufferCallback());
}
