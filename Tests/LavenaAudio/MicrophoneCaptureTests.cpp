#include "LavenaAudio/MicrophoneCapture.h"

#include "LavenaAudio/AudioCaptureError.h"
#include "LavenaAudio/SystemAudioCapture.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/System/Date.h"
#include "Tests/Platform/Audio/SoundProbe.h"
#include "Tests/Support/BothSoundServers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <numeric>
#include <optional>
#include <span>
#include <thread>

using namespace lavena;

namespace {

class MicrophoneCaptureTests : public testing::TestWithParam<test::PrivateSoundServer::Kind> {
protected:
    MicrophoneCaptureTests() {
        capture.onSamples = [this](const TimedSamples& sound) {
            if (sound.isFirstFromDevice) ++deviceCount;
            probe.add(sound.samples);
        };
        capture.onError = [this](const std::exception_ptr& error) {
            try {
                std::rethrow_exception(error);
            } catch (const AudioCaptureError& failure) {
                if (failure.kind == AudioCaptureError::Case::deviceChangeFailed)
                    deviceChangeFailed.set_value();
            }
        };
    }
    /// Waits until half a second more was recorded and the end of it is silent.
    bool recordsSilence() {
        constexpr std::size_t halfSecond = 8000, tenthOfASecond = 1600;
        return probe.waitFor([before = probe.samples().size()](const auto& samples) {
            return samples.size() > before + halfSecond &&
                   countAbove(0, {samples.end() - tenthOfASecond, samples.end()}) == 0;
        });
    }

    /// Plugs in microphones in the same room, where they hear what other programs play, even while a test
    /// suspends this process. Without rewinds, the server never revises what the microphones have heard.
    void plugInSharedMicrophones(const std::vector<std::string>& microphones) {
        server.control({"load-module", "module-null-sink", "sink_name=room", "norewinds=1"});
        for (const auto& name : microphones)
            server.control(
                {"load-module", "module-remap-source", "source_name=" + name, "master=room.monitor"});
        server.control({"set-default-source", microphones.front()});
        server.control({"set-default-sink", "room"});
    }

    test::PrivateSoundServer server{GetParam()};
    SoundProbe probe;
    std::atomic<int> deviceCount = 0;
    std::promise<void> deviceChangeFailed;
    MicrophoneCapture capture;
};

TEST_P(MicrophoneCaptureTests, RecordsEveryMicrophoneAtItsOriginalLevel) {
    const struct {
        int channels;
        float level;
        float dcOffset; ///< a constant that cheap sound cards add to every sample
    } cases[] = {{1, 1.2f, 0}, {2, 0.1f, 0.05f}, {4, 0.01f, 0}, {4, 0.2f, -0.05f}};
    for (const auto& [channels, level, dcOffset] : cases) {
        const auto device = server.plugInMicrophone("microphone", 16'000, channels);
        SoundProbe latest;
        capture.onSamples = [&](const TimedSamples& sound) { latest.add(sound.samples); };
        capture.start();
        std::vector<float> sound = tone(440, 16'000, 1, level);
        for (float& sample : sound) sample += dcOffset;
        device->feed(sound);
        EXPECT_TRUE(latest.waitFor([level = level](const auto& samples) {
            if (samples.size() < 4000) return false;
            const std::span last(samples.end() - 4000, 4000);
            const double mean = std::accumulate(last.begin(), last.end(), 0.0) / 4000;
            const double recordedLevel = levelOf(440, last.data(), 4000, 16'000);
            return std::abs(recordedLevel / level - 1) < 0.01 && std::abs(mean) < 1e-4;
        })) << channels
            << " channels, " << level;
        capture.stop();
    }
}

TEST_P(MicrophoneCaptureTests, FollowsTheUserToAnotherDevice) {
    auto desk = server.plugInMicrophone("desk", 48'000);
    capture.start();
    EXPECT_TRUE(recordsSilence());
    desk.reset(); // unplugs it, and there is no other one to change to
    ASSERT_EQ(deviceChangeFailed.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);

    const auto head = server.plugInMicrophone("head", 44'100, 2);
    EXPECT_TRUE(recordsSilence());
    head->feed(tone(440, 44'100, 60));
    EXPECT_TRUE(probe.waitFor([](const auto& samples) {
        return samples.size() > 8000 &&
               std::abs(levelOf(440, samples.data() + samples.size() - 8000, 8000, 16'000) - 0.5) < 0.01;
    }));
    EXPECT_EQ(deviceCount, 2);
    capture.stop();
}

TEST_P(MicrophoneCaptureTests, ContinuesAfterARestartOfTheSoundServer) {
    auto desk = server.plugInMicrophone();
    capture.start();
    EXPECT_TRUE(recordsSilence());
    server.crash();
    desk.reset();
    server.restart();
    std::this_thread::sleep_for(std::chrono::seconds(2)); // devices appear later than the server
    desk = server.plugInMicrophone();
    desk->feed(tone(440, 48'000, 60));
    EXPECT_TRUE(probe.waitFor([](const auto& samples) { return countAbove(0.4f, samples) > 8000; }));
    const auto failure = deviceChangeFailed.get_future();
    EXPECT_EQ(failure.wait_for(std::chrono::seconds(0)), std::future_status::timeout) << "nothing reported";
}

TEST_P(MicrophoneCaptureTests, TimestampsMatchTheSound) {
    plugInSharedMicrophones({"desk"});
    std::vector<float> beats(16'000 * 60);
    for (std::size_t i = 0; i < beats.size(); ++i) beats[i] = i % 8000 < 800 ? 0.5f : 0;
    const auto player = server.play(beats);

    std::vector<double> beatTimes;
    double shortestDelay = 100; // only the shortest counts, because a busy machine may cause longer ones
    capture.onSamples = [&](const TimedSamples& sound) {
        shortestDelay = std::min(shortestDelay, platform::clocks::steadySeconds() - *sound.time);
        for (std::size_t i = 0; i < sound.samples.size(); ++i) {
            const double sampleTime = *sound.time + double(i) / 16'000;
            const bool isSameBeat = !beatTimes.empty() && std::abs(sampleTime - beatTimes.back()) < 0.06;
            if (sound.samples[i] > 0.25f && !isSameBeat) beatTimes.push_back(sampleTime);
        }
        probe.add(sound.samples);
    };
    const auto hears = [&](std::size_t seconds) {
        return probe.waitFor([&](const auto& samples) { return samples.size() > seconds * 16'000; });
    };
    capture.start();
    ASSERT_TRUE(hears(1));
    test::pauseThisProcess(2);
    ASSERT_TRUE(hears(4));
    capture.stop();
    ASSERT_GT(beatTimes.size(), 5u);
    for (std::size_t i = 1; i < beatTimes.size(); ++i) EXPECT_NEAR(beatTimes[i] - beatTimes[i - 1], 0.5, 0.2);
    EXPECT_NEAR(shortestDelay, 0, 0.8);
}

TEST_P(MicrophoneCaptureTests, SwitchesMicrophonesWithoutGapOrOverlap) {
    plugInSharedMicrophones({"desk", "head"});
    std::vector<float> rising = tone(1000, 16'000, 60, 1); // its level tells when it was played
    for (std::size_t i = 0; i < rising.size(); ++i) rising[i] *= float(i) / float(rising.size());
    const auto player = server.play(rising);
    std::vector<float> heard;
    std::vector<std::size_t> changes;
    capture.onSamples = [&](const TimedSamples& sound) {
        if (sound.isFirstFromDevice) changes.push_back(heard.size());
        heard.insert(heard.end(), sound.samples.begin(), sound.samples.end());
    };
    capture.start();
    for (int round = 0; round < 7; ++round) {
        const auto call = server.record("zoom", round % 2 ? "desk" : "head");
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
    }
    capture.stop();
    // Compare a sound heard shortly before each change with one heard shortly after the change. If nothing
    // was lost or repeated, the two were played 0.1 s apart.
    constexpr std::size_t around = 800;
    constexpr double recordedSeconds = 2 * around / 16'000.0;
    /// Returns when a sound was played, in seconds. The level rises from 0 to 1 in a minute.
    const auto playedAt = [&](std::size_t at) { return 60 * levelOf(1000, &heard[at], 160, 16'000); };
    std::vector<double> gaps; // in seconds; negative if sound was heard twice
    for (const std::size_t change : changes) {
        if (change < around || change + around + 160 > heard.size()) continue;
        gaps.push_back(playedAt(change + around) - playedAt(change - around) - recordedSeconds);
    }
    ASSERT_FALSE(gaps.empty());
    std::ranges::sort(gaps);
    const double median = gaps[gaps.size() / 2]; // a few may be longer, because a busy machine drops sound
    EXPECT_NEAR(median, 0, 0.05);
}

TEST_P(MicrophoneCaptureTests, DeviceChangesDoNotReopenAStoppedMicrophone) {
    const auto desk = server.plugInMicrophone("desk"), head = server.plugInMicrophone("head");
    for (int round = 0; round < 10; ++round) {
        capture.start();
        server.control({"set-default-source", round % 2 ? "desk" : "head"});
        std::this_thread::sleep_for(std::chrono::milliseconds(round * 3));
        capture.stop();
        EXPECT_EQ(server.control({"list", "short", "source-outputs"}), "") << round;
    }
    const auto size = probe.samples().size();
    server.control({"set-default-source", "desk"});
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(probe.samples().size(), size);
}

TEST_P(MicrophoneCaptureTests, ReportsWhyItCannotStart) {
    const auto failure = [&]() -> std::optional<AudioCaptureError::Case> {
        try {
            capture.start();
            return std::nullopt;
        } catch (const AudioCaptureError& error) {
            return error.kind;
        }
    };
    EXPECT_EQ(failure(), AudioCaptureError::Case::noInputDevice);
    const auto microphone = server.plugInMicrophone();
    EXPECT_EQ(failure(), std::nullopt) << "a failed start leaves nothing behind";
    capture.stop();
    if (GetParam() == test::PrivateSoundServer::Kind::pulseAudio) {
        server.refuseClients();
        EXPECT_EQ(failure(), AudioCaptureError::Case::microphoneDenied);
    }
    server.crash();
    // Without a sound server, only SystemAudioCapture turns the platform's error into an AudioCaptureError.
    EXPECT_THROW(capture.start(), platform::AudioError);
    EXPECT_THROW(SystemAudioCapture().start(), AudioCaptureError);
}

ON_BOTH_SOUND_SERVERS(MicrophoneCaptureTests);

} // namespace
