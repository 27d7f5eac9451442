#include "Platform/Audio/OtherProgramsAudio.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SoundServer.h"
#include "Platform/System/Date.h"
#include "Tests/Platform/Audio/SoundProbe.h"
#include "Tests/Support/BothSoundServers.h"

#include <gtest/gtest.h>
#include <pulse/simple.h>

#include <thread>

namespace {

using platform::AudioError;
using platform::AVAudioPCMBuffer;
using platform::OtherProgramsAudio;
using platform::clocks::steadySeconds;

class OtherProgramsAudioTest : public testing::TestWithParam<test::PrivateSoundServer::Kind> {
protected:
    void start() {
        audio_.start(
            [this](const AVAudioPCMBuffer& buffer, double time) {
                EXPECT_EQ(buffer.format(), platform::AVAudioFormat::standard(16000, 1));
                EXPECT_EQ(buffer.frameLength(), 1600u);
                const auto before = static_cast<double>(probe_.samples().size()) / 16000;
                if (before == 0) startTime_ = time;
                EXPECT_NEAR(time, startTime_ + before, 0.001) << "a gap";
                probe_.add(buffer);
            },
            [this](const AudioError& error) {
                EXPECT_EQ(error.kind, AudioError::Case::serverLost);
                lostAt_ = steadySeconds();
            });
        ASSERT_TRUE(probe_.waitFor([](const auto& samples) { return !samples.empty(); }));
    }

    struct ToneLevels {
        double at300Hz = 0, at1000Hz = 0;
    };
    /// Waits until the latest half second contains tones at these levels.
    bool waitForTones(const ToneLevels& expected) const {
        return probe_.waitFor([&](const auto& samples) {
            constexpr std::size_t halfASecond = 8000;
            if (samples.size() < halfASecond) return false;
            const auto* latest = samples.data() + samples.size() - halfASecond;
            return std::abs(levelOf(300, latest, halfASecond, 16000) - expected.at300Hz) < 0.01 &&
                   std::abs(levelOf(1000, latest, halfASecond, 16000) - expected.at1000Hz) < 0.01;
        });
    }
    bool waitForMoreSeconds(double seconds) const {
        return probe_.waitFor([&, size = probe_.samples().size()](const auto& samples) {
            return samples.size() > size + static_cast<std::size_t>(seconds * 16000);
        });
    }

    /// Returns the index of the newest playback stream, with which the last line of the list begins.
    std::string newestPlayback() {
        const auto list = "\n" + server_.control({"list", "short", "sink-inputs"});
        const auto lastLine = list.rfind('\n', list.size() - 2) + 1; // skips the line break at the end
        return list.substr(lastLine, list.find('\t', lastLine) - lastLine);
    }

    test::PrivateSoundServer server_{GetParam()};
    SoundProbe probe_;
    double startTime_ = 0;
    std::atomic<double> lostAt_ = 0;
    OtherProgramsAudio audio_;
};

TEST_P(OtherProgramsAudioTest, DeliversAllSoundInRealTime) {
    start();
    const auto begun = steadySeconds();
    const auto before = probe_.samples().size();
    server_.play(tone(440, 16000, 2))->wait();
    ASSERT_TRUE(probe_.waitFor([](const auto& samples) {
        const bool hasBegun = countAbove(0.1f, samples) > 1000;
        const bool hasEnded = countAbove(0.0f, {samples.end() - 1600, samples.end()}) == 0;
        return hasBegun && hasEnded;
    }));
    const auto samples = probe_.samples();
    // Silence is delivered, too.
    EXPECT_NEAR(static_cast<double>(samples.size() - before), (steadySeconds() - begun) * 16000, 4000);

    // The capture needs a moment to notice a program, and a busy machine may drop a moment anywhere.
    const auto isSound = [](float sample) { return std::abs(sample) > 0.001f; };
    EXPECT_NEAR(static_cast<double>(std::count_if(samples.begin(), samples.end(), isSound)), 32000, 8000);
    double level = 0;
    for (std::size_t start = 0; start + 8000 <= samples.size(); start += 1600) {
        level = std::max(level, levelOf(440, samples.data() + start, 8000, 16000));
    }
    EXPECT_NEAR(level, 0.5, 0.01);
}

/// An output may fetch two seconds of sound in advance. This program plays no more than that, so the output
/// has fetched everything before the capture can notice the program.
TEST_P(OtherProgramsAudioTest, RecordsWhatAnOutputHasFetchedInAdvance) {
    server_.control({"load-module", "module-null-sink", "sink_name=buffering"});
    server_.control({"set-default-sink", "buffering"});
    start();
    server_.play(std::vector<float>(16000 * 2, 0.5f))->wait();
    ASSERT_TRUE(waitForMoreSeconds(1));
    EXPECT_GT(countAbove(0.1f, probe_.samples()), 16000u);
}

/// A beep every half second shows whether the sound keeps its place in time.
TEST_P(OtherProgramsAudioTest, DeliversDelayedSoundWithItsOriginalTimes) {
    start();
    constexpr std::size_t interval = 8000, beepLength = 800;
    std::vector<float> beeps(16000 * 60);
    // Each half second begins with silence, as the capture misses a program's first moment.
    for (std::size_t i = 0; i < beeps.size(); ++i)
        if (i % interval >= interval - beepLength) beeps[i] = 0.5f;
    const auto program = server_.play(beeps);
    ASSERT_TRUE(waitForMoreSeconds(1));
    test::pauseThisProcess(2.5);
    ASSERT_TRUE(waitForMoreSeconds(3));
    if (GetParam() == test::PrivateSoundServer::Kind::pulseAudio) {
        server_.hang(1.2); // the server has buffered two seconds of sound, and catches up
        ASSERT_TRUE(waitForMoreSeconds(2));
    }
    audio_.stop();

    const auto samples = probe_.samples();
    EXPECT_NEAR(startTime_ + static_cast<double>(samples.size()) / 16000, steadySeconds(), 0.5);
    std::vector<double> beginnings;
    for (std::size_t i = 1; i < samples.size(); ++i)
        if (samples[i] > 0.25f && samples[i - 1] <= 0.25f)
            beginnings.push_back(static_cast<double>(i) / 16000);
    ASSERT_FALSE(beginnings.empty());
    EXPECT_GT(beginnings.back() + 1.5, static_cast<double>(samples.size()) / 16000) << "no beeps at the end";
    for (std::size_t i = 1; i < beginnings.size(); ++i)
        EXPECT_NEAR(beginnings[i] - beginnings[i - 1], 0.5, 0.03) << "at " << beginnings[i];
}

TEST_P(OtherProgramsAudioTest, StopsAtOnceIfTheServerHangs) {
    const auto program = server_.play(tone(300, 16000, 60));
    start();
    std::atomic<bool> isHanging = true;
    const std::jthread hanging([&] {
        server_.hang(3);
        isHanging = false;
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    audio_.stop();
    EXPECT_TRUE(isHanging);
}

TEST_P(OtherProgramsAudioTest, FailsIfTheServerNeverAnswers) {
    start();
    server_.ignoreClients();
    std::this_thread::sleep_for(std::chrono::seconds(1)); // the capture tries to connect again
    const double begun = steadySeconds();
    audio_.stop();
    EXPECT_LT(steadySeconds() - begun, 5) << "waited for the server";
    EXPECT_THROW(audio_.start({}, {}), AudioError);
    EXPECT_LT(steadySeconds() - begun, 20);
}

TEST_P(OtherProgramsAudioTest, FollowsProgramsToAnyOutput) {
    const auto low = server_.play(tone(300, 16000, 240, 0.2), 16000, "low");
    const auto playback = newestPlayback();
    start();
    EXPECT_TRUE(waitForTones({.at300Hz = 0.2}));
    auto high = server_.play(tone(1000, 44100, 60, 0.4), 44100, "high");
    EXPECT_TRUE(waitForTones({.at300Hz = 0.2, .at1000Hz = 0.4}));

    high.reset();
    // Moves the program between outputs with different channels.
    server_.control({"load-module", "module-null-sink", "sink_name=headset", "norewinds=1", "channels=1",
                     "channel_map=mono"});
    server_.control({"load-module", "module-null-sink", "sink_name=television", "rate=44100", "norewinds=1",
                     "channels=6", "channel_map=surround-51"});
    server_.control({"load-module", "module-null-sink", "sink_name=studio", "norewinds=1", "channels=2",
                     "channel_map=aux0,aux1"});
    for (const char* output : {"headset", "television", "studio", "output", "headset", "television"}) {
        server_.control({"move-sink-input", playback, output});
        ASSERT_TRUE(waitForMoreSeconds(1));
        ASSERT_TRUE(waitForTones({.at300Hz = 0.2})) << output;
    }
    // Moves it to another output and back, too fast for the capture to notice. PipeWire 1.4 may then leave
    // the program without an output, so that nobody hears it until it is moved again.
    const auto playsNowhere = [&] {
        const std::string noOutput = "Sink: " + std::to_string(PA_INVALID_INDEX);
        return server_.control({"list", "sink-inputs"}).find(noOutput) != std::string::npos;
    };
    bool isHeard = false;
    do {
        for (const char* output : {"headset", "television"})
            server_.control({"move-sink-input", playback, output});
        ASSERT_TRUE(waitForMoreSeconds(1));
        isHeard = waitForTones({.at300Hz = 0.2});
    } while (!isHeard && playsNowhere());
    EXPECT_TRUE(isHeard);
}

TEST_P(OtherProgramsAudioTest, IgnoresTheProgramsVolume) {
    const auto low = server_.play(tone(300, 16000, /*seconds=*/60, /*level=*/0.2));
    const auto playback = newestPlayback();
    start();
    const struct {
        const char *volume, *mute;
        double level;
    } cases[] = {{"35%", "0", 0.2},
                 {"5%", "0", 0.2 * 0.05 * 0.05 * 0.05 * 100}, // volumes are cubic; amplified at most 100-fold
                 {"150%", "0", 0.2},
                 {"50%", "1", 0}};
    for (const auto& [volume, mute, level] : cases) {
        SCOPED_TRACE(volume);
        server_.control({"set-sink-input-mute", playback, mute});
        server_.control({"set-sink-input-volume", playback, volume});
        server_.control({"set-sink-volume", "output", volume});
        EXPECT_TRUE(waitForTones({.at300Hz = level}));
    }
    EXPECT_EQ(countAbove(0.7f, probe_.samples()), 0u) << "a bang while the volume changed";
}

TEST_P(OtherProgramsAudioTest, TreatsNanAsSilence) {
    // An output whose samples are integers couldn't pass on a NaN.
    server_.control(
        {"load-module", "module-null-sink", "sink_name=exact", "format=float32le", "norewinds=1"});
    server_.control({"set-default-sink", "exact"});
    auto sound = tone(300, 16000, /*seconds=*/60, /*level=*/0.2);
    for (std::size_t i = 0; i < sound.size(); i += 7777) sound[i] = std::nanf("");
    const auto low = server_.play(sound);
    start();
    EXPECT_TRUE(waitForTones({.at300Hz = 0.2}));
}

TEST_P(OtherProgramsAudioTest, ExcludesThisProcess) {
    const pa_sample_spec format{PA_SAMPLE_FLOAT32NE, 48000, 1};
    auto* own =
        pa_simple_new(nullptr, "own", PA_STREAM_PLAYBACK, nullptr, "own", &format, nullptr, nullptr, nullptr);
    ASSERT_NE(own, nullptr);
    std::jthread player([own](const std::stop_token& stop) {
        const auto sound = tone(1000, 48000, /*seconds=*/0.1);
        while (!stop.stop_requested())
            pa_simple_write(own, sound.data(), sound.size() * sizeof(float), nullptr);
        pa_simple_free(own);
    });
    start();
    const auto other = server_.play(tone(300, 16000, /*seconds=*/60, /*level=*/0.2));
    EXPECT_TRUE(waitForTones({.at300Hz = 0.2}));
    EXPECT_EQ(countAbove(0.25f, probe_.samples()), 0u) << "heard its own sound";
}

TEST_P(OtherProgramsAudioTest, FrequentVolumeChangesDontDelayIt) {
    start();
    const auto first = server_.play(std::vector<float>(16000 * 60), 16000, "first");
    const std::jthread restless([playback = std::stoi(newestPlayback())](const std::stop_token& stop) {
        platform::SoundServer server;
        server.connect();
        for (int i = 0; !stop.stop_requested(); ++i) {
            const pa_volume_t volume = i % 2 == 0 ? 10'000 : 40'000;
            // The volume changes again before the capture has handled the last change.
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            pa_cvolume volumes;
            pa_cvolume_set(&volumes, 1, volume);
            const std::lock_guard guard(server);
            server.finish(
                pa_context_set_sink_input_volume(server.context(), playback, &volumes, nullptr, nullptr));
        }
    });
    EXPECT_TRUE(waitForMoreSeconds(2));
}

TEST_P(OtherProgramsAudioTest, SurvivesAServerRestart) {
    start();
    server_.crash();
    ASSERT_TRUE(waitForMoreSeconds(1)) << "must deliver silence without a server";
    server_.restart();
    const auto low = server_.play(tone(300, 16000, /*seconds=*/60, /*level=*/0.2));
    EXPECT_TRUE(waitForTones({.at300Hz = 0.2}));

    server_.crash();
    const double crashed = steadySeconds();
    while (lostAt_ == 0 && steadySeconds() < crashed + 60)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_NEAR(lostAt_ - crashed, 10, 2); // a server that restarts gets this time
    const auto size = probe_.samples().size();
    server_.restart();
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_EQ(probe_.samples().size(), size) << "the capture has ended for good";
    audio_.stop();
    server_.crash();
    EXPECT_THROW(audio_.start({}, {}), AudioError);
}

ON_BOTH_SOUND_SERVERS(OtherProgramsAudioTest);

} // namespace
