#include "Platform/Audio/Microphone.h"
#include "Platform/Audio/AudioError.h"
#include "Tests/Platform/Audio/SoundProbe.h"
#include "Tests/Support/BothSoundServers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <thread>

namespace {

using platform::AudioError;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using platform::Microphone;
using platform::MicrophoneObserver;

// Each microphone has a sample rate of its own, which tells the tests which one was chosen.
constexpr int deskRate = 48000, headsetRate = 16000, spareRate = 44100;
constexpr int noMicrophone = 0;

std::optional<AudioError::Case> failureOfStart(Microphone& microphone) {
    try {
        microphone.start([](const AVAudioPCMBuffer&, double) {});
        return std::nullopt;
    } catch (const AudioError& error) {
        return error.kind;
    }
}

class MicrophoneTest : public testing::TestWithParam<test::PrivateSoundServer::Kind> {
protected:
    test::PrivateSoundServer server{GetParam()};
};

TEST_P(MicrophoneTest, DeliversEverySample) {
    const auto device = server.plugInMicrophone("desk", 48000, 2);
    Microphone microphone;
    EXPECT_EQ(microphone.format(), AVAudioFormat::standard(48000, 2));

    SoundProbe probe;
    std::atomic<bool> areBuffersComplete = true;
    microphone.start([&](const AVAudioPCMBuffer& buffer, double) {
        constexpr std::size_t tenthOfASecond = 4800;
        if (buffer.frameLength() != tenthOfASecond || buffer.format() != AVAudioFormat::standard(48000, 2))
            areBuffersComplete = false;
        probe.add(buffer);
    });
    ASSERT_TRUE(probe.waitFor([](const auto& samples) { return !samples.empty(); }));
    const auto spoken = tone(440, 48000, 1);
    for (int times = 0; times < 5; ++times) device->feed(spoken); // a busy server may drop a moment
    EXPECT_TRUE(
        probe.waitFor([&](const auto& samples) { return !std::ranges::search(samples, spoken).empty(); }));
    microphone.stop();
    EXPECT_TRUE(areBuffersComplete);

    const auto count = probe.samples().size();
    device->feed(spoken);
    device->wait();
    EXPECT_EQ(probe.samples().size(), count) << "heard after stop()";
}

TEST_P(MicrophoneTest, PausesAndResumes) {
    const auto device = server.plugInMicrophone();
    const auto other = server.record("other"); // keeps the device running through the pause
    Microphone microphone;
    SoundProbe probe;
    microphone.start([&](const AVAudioPCMBuffer& buffer, double) { probe.add(buffer); });
    ASSERT_TRUE(probe.waitFor([](const auto& samples) { return !samples.empty(); }));
    microphone.pause();
    device->feed(tone(440, 48000, 0.5)); // louder than what follows the pause
    device->feed(std::vector<float>(24000));
    device->wait();
    microphone.resume();
    const std::vector<float> quietSound(4800, 0.25f);
    device->feed(quietSound);
    ASSERT_TRUE(
        probe.waitFor([&](const auto& samples) { return countAbove(0.2f, samples) >= quietSound.size(); }));
    EXPECT_EQ(countAbove(0.26f, probe.samples()), 0u) << "heard during the pause";
}

TEST_P(MicrophoneTest, IgnoresMonitorsOfOutputs) {
    Microphone microphone;
    // Without a microphone, the server's default source is the sound of its output.
    EXPECT_NE(server.control({"info"}).find("Default Source: output.monitor"), std::string::npos);
    EXPECT_FALSE(microphone.format().isValid());
    EXPECT_EQ(failureOfStart(microphone), AudioError::Case::noInputDevice);
    EXPECT_TRUE(Microphone::devices().empty());

    const auto desk = server.plugInMicrophone("desk", deskRate);
    const auto headset = server.plugInMicrophone("headset", headsetRate);
    server.control({"set-default-source", "output.monitor"});
    EXPECT_EQ(microphone.format().sampleRate, deskRate) << "the first microphone instead of the monitor";
    server.control({"set-default-source", "headset"});
    EXPECT_EQ(microphone.format().sampleRate, headsetRate);

    const auto devices = Microphone::devices();
    ASSERT_EQ(devices.size(), 2u);
    EXPECT_EQ(Microphone(devices[0].id).format().sampleRate, deskRate);
    Microphone absent(devices[1].id + 100);
    EXPECT_EQ(failureOfStart(absent), AudioError::Case::noInputDevice);
}

TEST_P(MicrophoneTest, HasNoneWithoutASoundServer) {
    server.crash();
    Microphone microphone;
    EXPECT_FALSE(microphone.format().isValid());
    EXPECT_EQ(failureOfStart(microphone), AudioError::Case::serverUnavailable);
    EXPECT_THROW(Microphone::devices(), AudioError);
}

/// Returns the sample rate of the microphone that the observer chooses.
double rateOf(const MicrophoneObserver& observer) {
    return Microphone(observer.device()).format().sampleRate;
}

TEST_P(MicrophoneTest, FindsTheMicrophoneOfACall) {
    const auto desk = server.plugInMicrophone("desk", deskRate); // the user's default
    const auto headset = server.plugInMicrophone("headset", headsetRate);
    const auto rate = [] { return rateOf(MicrophoneObserver([] {})); };
    EXPECT_EQ(rate(), deskRate) << "without a call, the default";
    const auto call = server.record("zoom", "headset");
    EXPECT_EQ(rate(), headsetRate);
    const auto assistant = server.record("assistant"); // the default microphone
    EXPECT_EQ(rate(), deskRate) << "of two programs that only record, the one with the default";

    const std::vector<float> minute(16000 * 60); // silence is sound, too
    const auto callSound = server.play(minute, 16000, "zoom");
    EXPECT_EQ(rate(), headsetRate) << "only the call also plays sound";
    const auto spare = server.plugInMicrophone("spare", spareRate);
    auto newerRecording = server.record("zoom", "spare");
    EXPECT_EQ(rate(), spareRate) << "the call has changed its microphone, but left the old recording open";
    newerRecording.reset();
    EXPECT_EQ(rate(), headsetRate);

    const auto browser = server.record("browser"); // the default microphone, too
    const auto browserSound = server.play(minute, 16000, "browser");
    EXPECT_EQ(rate(), deskRate) << "of two calls, the one with the default";
}

TEST_P(MicrophoneTest, ReportsWhenARecordingMustRestart) {
    auto desk = server.plugInMicrophone("desk", deskRate);

    std::mutex mutex;
    std::condition_variable notified;
    std::vector<double> rates; // at each notification
    MicrophoneObserver observer([&] {
        const double rate = rateOf(observer);
        std::lock_guard lock(mutex);
        rates.push_back(rate);
        notified.notify_all();
    });
    const auto waitForRate = [&](double rate) {
        std::unique_lock lock(mutex);
        return notified.wait_for(lock, std::chrono::seconds(30),
                                 [&] { return !rates.empty() && rates.back() == rate; });
    };

    Microphone microphone;
    SoundProbe probe;
    microphone.start([&](const AVAudioPCMBuffer& buffer, double) { probe.add(buffer); });
    desk.reset(); // unplugged in the middle of the recording
    EXPECT_TRUE(waitForRate(noMicrophone));
    microphone.stop();
    const auto headset = server.plugInMicrophone("headset", headsetRate); // becomes the default
    EXPECT_TRUE(waitForRate(headsetRate));
    microphone.start([&](const AVAudioPCMBuffer& buffer, double) { probe.add(buffer); });

    {
        const auto spare = server.plugInMicrophone("spare", spareRate);
        const auto call = server.record("zoom", "spare");
        EXPECT_TRUE(waitForRate(spareRate));
        const auto assistant = server.record("assistant"); // the default microphone
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        std::lock_guard lock(mutex);
        EXPECT_EQ(rates.back(), spareRate) << "another program that records doesn't end the call";
    }
    EXPECT_TRUE(waitForRate(headsetRate));

    server.control({"set-source-volume", "headset", "50%"}); // no reason to restart the recording
    server.control({"set-sink-mute", "output", "1"});        // nor is this
    server.crash();
    EXPECT_TRUE(waitForRate(noMicrophone));
    std::lock_guard lock(mutex);
    EXPECT_EQ(rates, (std::vector<double>{noMicrophone, headsetRate, spareRate, headsetRate, noMicrophone}));
}

ON_BOTH_SOUND_SERVERS(MicrophoneTest);

} // namespace
