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
    std::atomic<bool> wholeTenths = true;
    microphone.start([&](const AVAudioPCMBuffer& buffer, double) {
        if (buffer.frameLength() != 4800 || buffer.format() != AVAudioFormat::standard(48000, 2))
            wholeTenths = false;
        probe.add(buffer);
    });
    ASSERT_TRUE(probe.waitFor([](const auto& samples) { return !samples.empty(); }));
    const auto spoken = tone(440, 48000, 1);
    for (int times = 0; times < 5; ++times) device->feed(spoken); // a busy server may drop a moment
    EXPECT_TRUE(
        probe.waitFor([&](const auto& samples) { return !std::ranges::search(samples, spoken).empty(); }));
    microphone.stop();
    EXPECT_TRUE(wholeTenths);

    const auto count = probe.samples().size();
    device->feed(spoken);
    device->wait();
    EXPECT_EQ(probe.samples().size(), count);
}

TEST_P(MicrophoneTest, PausesAndResumes) {
    const auto device = server.plugInMicrophone();
    const auto other = server.record("other"); // keeps the device running through the pause
    Microphone microphone;
    SoundProbe probe;
    microphone.start([&](const AVAudioPCMBuffer& buffer, double) { probe.add(buffer); });
    ASSERT_TRUE(probe.waitFor([](const auto& samples) { return !samples.empty(); }));
    microphone.pause();
    device->feed(tone(440, 48000, 0.5));
    device->feed(std::vector<float>(24000));
    device->wait();
    microphone.resume();
    device->feed(std::vector<float>(4800, 0.25f));
    ASSERT_TRUE(probe.waitFor([](const auto& samples) { return countAbove(0.2f, samples) >= 4800; }));
    EXPECT_EQ(countAbove(0.26f, probe.samples()), 0u) << "heard during the pause";
}

TEST_P(MicrophoneTest, IgnoresMonitorsOfOutputs) {
    Microphone microphone;
    // Without a microphone, the server's default source is the sound of its output.
    EXPECT_NE(server.control({"info"}).find("Default Source: output.monitor"), std::string::npos);
    EXPECT_FALSE(microphone.format().isValid());
    EXPECT_EQ(failureOfStart(microphone), AudioError::Case::noInputDevice);
    EXPECT_TRUE(Microphone::devices().empty());

    const auto desk = server.plugInMicrophone("desk", 48000), head = server.plugInMicrophone("head", 16000);
    server.control({"set-default-source", "output.monitor"});
    EXPECT_EQ(microphone.format().sampleRate, 48000);
    server.control({"set-default-source", "head"});
    EXPECT_EQ(microphone.format().sampleRate, 16000);

    const auto devices = Microphone::devices();
    ASSERT_EQ(devices.size(), 2u);
    EXPECT_EQ(Microphone(devices[0].id).format().sampleRate, 48000);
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

/// Returns the sample rate that a new recording would have, which tells the microphones apart.
double rateOf(const MicrophoneObserver& observer) {
    return Microphone(observer.device()).format().sampleRate;
}

TEST_P(MicrophoneTest, FindsTheMicrophoneOfACall) {
    const auto desk = server.plugInMicrophone("desk", 48000), head = server.plugInMicrophone("head", 16000);
    const auto rate = [] { return rateOf(MicrophoneObserver([] {})); };
    EXPECT_EQ(rate(), 48000);
    const auto call = server.record("zoom", "head");
    EXPECT_EQ(rate(), 16000);
    const auto assistant = server.record("assistant");
    EXPECT_EQ(rate(), 48000) << "the user's choice among equals";
    const auto voices = server.play(std::vector<float>(16000 * 60), 16000, "zoom");
    EXPECT_EQ(rate(), 16000) << "a call plays, too";
    const auto spare = server.plugInMicrophone("spare", 44100);
    auto next = server.record("zoom", "spare");
    EXPECT_EQ(rate(), 44100) << "the one before is still open";
    next.reset();
    EXPECT_EQ(rate(), 16000);
    const auto browser = server.record("browser"),
               video = server.play(std::vector<float>(16000 * 60), 16000, "browser");
    EXPECT_EQ(rate(), 48000);
}

TEST_P(MicrophoneTest, ReportsWhenARecordingMustRestart) {
    auto desk = server.plugInMicrophone("desk", 48000);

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
    desk.reset(); // in the middle of the recording
    EXPECT_TRUE(waitForRate(0));
    microphone.stop();
    const auto head = server.plugInMicrophone("head", 16000);
    EXPECT_TRUE(waitForRate(16000));
    microphone.start([&](const AVAudioPCMBuffer& buffer, double) { probe.add(buffer); });

    {
        const auto second = server.plugInMicrophone("second", 44100);
        const auto call = server.record("zoom", "second");
        EXPECT_TRUE(waitForRate(44100));
        const auto assistant = server.record("assistant");
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        std::lock_guard lock(mutex);
        EXPECT_EQ(rates.back(), 44100) << "no reason to go to the default one";
    }
    EXPECT_TRUE(waitForRate(16000));

    server.control({"set-source-volume", "head", "50%"}); // no reason to restart the recording
    server.control({"set-sink-mute", "output", "1"});
    server.crash();
    EXPECT_TRUE(waitForRate(0));
    std::lock_guard lock(mutex);
    EXPECT_EQ(rates, (std::vector<double>{0, 16000, 44100, 16000, 0}));
}

ON_BOTH_SOUND_SERVERS(MicrophoneTest);

} // namespace
