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
bool eventually(Condition&& condition) {
    for (int i = 0; i < 3000; ++i) {
        if (condition()) return true;
        platform::sleepSeconds(0.01);
    }
    return false;
}

std::vector<float> sound(float level, std::size_t count = 1'600) { return std::vector<float>(count, level); }

std::size_t countAt(float level, const std::vector<float>& samples) {
    return static_cast<std::size_t>(std::ranges::count(samples, level));
}

class LiveRecordingTest : public testing::Test {
protected:
    /// Waits for this many samples of exactly this level.
    bool hears(float level, std::size_t count = 1'600) const {
        return eventually([&] { return countAt(level, processor.audioSamples(0)) >= count; });
    }

    test::PrivateSoundServer server;
    std::unique_ptr<test::PrivateSoundServer::Microphone> deskMicrophone =
        server.plugInMicrophone("desk", 16'000);
    AudioProcessor processor;
    static constexpr std::nullopt_t defaultMicrophone = std::nullopt;
};

} // namespace

TEST_F(LiveRecordingTest, KeepsSamplesAndTheirEnergy) {
    std::vector<float> received;
    processor.startRecordingLive(defaultMicrophone, [&](const auto& buffer) {
        received.insert(received.end(), buffer.begin(), buffer.end());
    });
    // The relative energy compares each buffer with earlier ones, so the first one is silence.
    ASSERT_TRUE(eventually([&] { return processor.audioSampleCount() > 0; }));
    deskMicrophone->feed(sound(0.25f, 8'000));
    ASSERT_TRUE(hears(0.25f, 8'000));
    processor.stopRecording();
    processor.stopRecording(); // has no further effect

    const auto samples = processor.audioSamples(0);
    EXPECT_EQ(received, samples);
    EXPECT_EQ(countAt(0.25f, samples), 8'000u) << "each sample once";
    const auto energy = processor.audioEnergy();
    ASSERT_EQ(energy.size() * AudioProcessor::minBufferLength, samples.size());
    EXPECT_EQ(energy.front().rel, 0);
    const auto loudest = std::ranges::max_element(energy, {}, &AudioProcessor::BufferEnergy::avg);
    EXPECT_FLOAT_EQ(loudest->avg, 0.25f);
    EXPECT_EQ(loudest->min, 0.25f);
    EXPECT_NEAR(loudest->rel, 0.92, 0.01) << "-12 dB on a scale from -160 dB, which is silence, to 0 dB";
    EXPECT_EQ(processor.relativeEnergy().size(), energy.size());

    EXPECT_EQ(processor.audioSamples(samples.size() - 10).size(), 10u);
    EXPECT_TRUE(processor.audioSamples(samples.size() + 10).empty());
    processor.purgeAudioSamples(/*keepingLast=*/100);
    processor.purgeAudioSamples(/*keepingLast=*/200);
    EXPECT_EQ(processor.audioSampleCount(), 100u);
    EXPECT_TRUE(std::equal(samples.end() - 100, samples.end(), processor.audioSamples(0).begin()));
}

TEST_F(LiveRecordingTest, ConvertsTheMicrophonesFormatWithoutSeams) {
    const auto studioMicrophone = server.plugInMicrophone("studio", 44'100, 2);
    server.control({"set-default-source", "studio"});
    processor.startRecordingLive(defaultMicrophone, {});
    ASSERT_TRUE(eventually([&] { return processor.audioSampleCount() > 0; }));
    studioMicrophone->feed(sound(0.25f, 44'100));
    // This sound, which lasts 1 s, keeps its level except at its ends. If the converter got a buffer twice,
    // or restarted, there would be other samples at the seams.
    const auto steadySamples = [&] {
        const auto samples = processor.audioSamples(0);
        return std::ranges::count_if(samples, [](float sample) { return std::abs(sample - 0.25f) < 0.001f; });
    };
    ASSERT_TRUE(eventually([&] { return steadySamples() > 15'500; }));
    studioMicrophone->wait();
    platform::sleepSeconds(0.3); // in which samples that come twice would arrive, too
    EXPECT_LE(steadySamples(), 16'000);
}

TEST_F(LiveRecordingTest, PausesResumesAndChangesTheMicrophone) {
    const auto headset = server.plugInMicrophone("headset", 16'000);
    const auto devices = AudioProcessor::getAudioDevices();
    ASSERT_EQ(devices.size(), 2u);
    const AudioProcessor::DeviceId deskId = devices[0].id, headsetId = devices[1].id;
    processor.startRecordingLive(deskId, {});
    deskMicrophone->feed(sound(0.125f));
    ASSERT_TRUE(hears(0.125f));
    processor.pauseRecording();

    std::atomic<bool> called = false;
    processor.resumeRecordingLive(headsetId, [&](const auto&) { called = true; });
    headset->feed(sound(0.25f));
    ASSERT_TRUE(hears(0.25f));
    EXPECT_TRUE(hears(0.125f)) << "what was heard before stays";

    processor.pauseRecording();
    called = false;
    processor.resumeRecordingLive(deskId, {});
    deskMicrophone->feed(sound(0.5f));
    ASSERT_TRUE(hears(0.5f));
    EXPECT_TRUE(called) << "the callback stays";

    processor.pauseRecording();
    processor.resumeRecordingLive(deskId, {});
    deskMicrophone->feed(sound(0.75f));
    EXPECT_TRUE(hears(0.75f));

    processor.startRecordingLive(defaultMicrophone, {});
    const auto samples = processor.audioSamples(0);
    EXPECT_EQ(countAt(0.25f, samples) + countAt(0.75f, samples), 0u) << "a new start forgets";
}

TEST_F(LiveRecordingTest, RecordsSilenceWhileInputIsSuppressed) {
    processor.setInputSuppressed(true);
    processor.startRecordingLive(defaultMicrophone, {});
    deskMicrophone->feed(sound(0.25f, 3'200));
    deskMicrophone->wait(); // until the sound is over
    constexpr std::size_t moreThanTheSound = 8'000;
    ASSERT_TRUE(eventually([&] { return processor.audioSampleCount() >= moreThanTheSound; }));
    EXPECT_THAT(processor.audioSamples(0), Each(0));
    EXPECT_THAT(processor.relativeEnergy(), Each(0));
}

TEST_F(LiveRecordingTest, StreamsUntilEitherSideStops) {
    {
        auto stream = processor.startStreamingRecordingLive(defaultMicrophone);
        EXPECT_EQ(stream.next()->size(), AudioProcessor::minBufferLength);
        processor.stopRecording();
        while (stream.next()) {
        }
    }
    auto stream = std::optional(processor.startStreamingRecordingLive(defaultMicrophone));
    auto newerStream = processor.startStreamingRecordingLive(defaultMicrophone); // takes over the recording
    stream.reset();
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(newerStream.next());

    stream = processor.startStreamingRecordingLive(defaultMicrophone);
    EXPECT_TRUE(stream->next());
    stream.reset();
    const auto count = processor.audioSampleCount();
    platform::sleepSeconds(0.3);
    EXPECT_EQ(processor.audioSampleCount(), count);
}

TEST_F(LiveRecordingTest, ResumesAfterACrashOfTheSoundServer) {
    processor.startRecordingLive(defaultMicrophone, {});
    deskMicrophone->feed(sound(0.25f));
    ASSERT_TRUE(hears(0.25f));
    EXPECT_FALSE(processor.isRecordingLost());
    server.crash();
    ASSERT_TRUE(eventually([&] { return processor.isRecordingLost(); }));
    EXPECT_THROW(processor.resumeRecordingLive(defaultMicrophone, {}), platform::AudioError);

    deskMicrophone.reset();
    server.restart();
    deskMicrophone = server.plugInMicrophone("desk", 16'000);
    processor.resumeRecordingLive(defaultMicrophone, {});
    deskMicrophone->feed(sound(0.5f));
    EXPECT_TRUE(hears(0.5f));
    EXPECT_TRUE(hears(0.25f)) << "what was heard before stays";

    auto stream = processor.startStreamingRecordingLive(defaultMicrophone);
    EXPECT_TRUE(stream.next());
    deskMicrophone.reset();
    const auto readToTheEnd = [&] {
        while (stream.next()) continue;
    };
    EXPECT_THROW(readToTheEnd(), platform::AudioError);
}

TEST_F(LiveRecordingTest, ReportsUnknownAndMissingMicrophones) {
    const LogRecorder log(tensyl::Logging::LogLevel::error);
    const AudioProcessor::DeviceId unknown = 12'345;
    processor.startRecordingLive(unknown, {});
    deskMicrophone->feed(sound(0.25f));
    EXPECT_TRUE(hears(0.25f)) << "by the default microphone";
    ASSERT_FALSE(log.texts().empty());
    EXPECT_THAT(log.texts().front(), testing::StartsWith("Error setting Audio Unit property: "));

    deskMicrophone.reset();
    EXPECT_THROW(processor.startRecordingLive(defaultMicrophone, {}), platform::AudioError);
    EXPECT_EQ(processor.audioSampleCount(), 0u);
    EXPECT_THROW(processor.startStreamingRecordingLive(defaultMicrophone).next(), platform::AudioError);
    server.crash();
    EXPECT_TRUE(AudioProcessor::getAudioDevices().empty());
}

TEST_F(LiveRecordingTest, ACallbackMayReplaceItselfWhileTheRecordingStops) {
    std::atomic<bool> called = false;
    processor.startRecordingLive(defaultMicrophone, [&](const auto&) {
        called = true;
        platform::sleepSeconds(0.1);
        processor.setAudioBufferCallback({});
    });
    ASSERT_TRUE(eventually([&] { return called.load(); }));
    processor.stopRecording();
    EXPECT_FALSE(processor.audioBufferCallback());
}
