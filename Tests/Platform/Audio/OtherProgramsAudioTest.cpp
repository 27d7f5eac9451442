#include "Platform/Audio/OtherProgramsAudio.h"
#include "Platform/Audio/AudioError.h"
#include "Tests/Platform/Audio/SoundProbe.h"
#include "Tests/Support/PrivateSoundServer.h"

#include <gtest/gtest.h>
#include <pulse/simple.h>

#include <thread>

namespace {

using platform::AudioError;
using platform::AVAudioPCMBuffer;
using platform::OtherProgramsAudio;

class OtherProgramsAudioTest : public testing::Test {
protected:
    void start() {
        audio_.start(
            [this](const AVAudioPCMBuffer& buffer) {
                EXPECT_EQ(buffer.format(), platform::AVAudioFormat::standard(16000, 1));
                EXPECT_EQ(buffer.frameLength(), 1600u);
                probe_.add(buffer);
            },
            [this](const std::exception_ptr& error) {
                std::lock_guard lock(mutex_);
                error_ = error;
                failed_.notify_all();
            });
        ASSERT_TRUE(probe_.waitFor([](const auto& samples) { return !samples.empty(); }));
    }

    /// Waits until the newest half second holds tones of 300 and 1000 Hz at these levels.
    bool latestLevelsAre(double low, double high) const {
        return probe_.waitFor([&](const auto& samples) {
            if (samples.size() < 8000) return false;
            const auto* latest = samples.data() + samples.size() - 8000;
            return std::abs(levelOf(300, latest, 8000, 16000) - low) < 0.01 &&
                   std::abs(levelOf(1000, latest, 8000, 16000) - high) < 0.01;
        });
    }

    test::PrivateSoundServer server_;
    SoundProbe probe_;
    std::mutex mutex_;
    std::condition_variable failed_;
    std::exception_ptr error_;
    OtherProgramsAudio audio_;
};

TEST_F(OtherProgramsAudioTest, deliversWhatTheyPlayWholeAndInPace) {
    start();
    const auto begun = std::chrono::steady_clock::now();
    const auto before = probe_.samples().size();
    server_.play(tone(440, 16000, 2))->wait();
    ASSERT_TRUE(probe_.waitFor([](const auto& samples) {
        return countAbove(0.1f, samples) > 1000 &&
               countAbove(0.0f, {samples.end() - 1600, samples.end()}) == 0;
    }));
    const auto samples = probe_.samples();
    const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - begun;
    // Silence counts like sound.
    EXPECT_NEAR(static_cast<double>(samples.size() - before), passed.count() * 16000, 4000);

    // The capture joins a program's first moment late, and a busy machine may drop a moment anywhere.
    const auto isSound = [](float sample) { return std::abs(sample) > 0.001f; };
    EXPECT_NEAR(static_cast<double>(std::count_if(samples.begin(), samples.end(), isSound)), 32000, 8000);
    double level = 0;
    for (std::size_t start = 0; start + 8000 <= samples.size(); start += 1600) {
        level = std::max(level, levelOf(440, samples.data() + start, 8000, 16000));
    }
    EXPECT_NEAR(level, 0.5, 0.01);
}

TEST_F(OtherProgramsAudioTest, followsProgramsToAnyOutput) {
    const auto low = server_.play(tone(300, 16000, 60, 0.2), 16000, "low");
    start();
    EXPECT_TRUE(latestLevelsAre(0.2, 0));
    auto high = server_.play(tone(1000, 44100, 60, 0.4), 44100, "high");
    EXPECT_TRUE(latestLevelsAre(0.2, 0.4));

    server_.control({"load-module", "module-null-sink", "sink_name=headphones", "rate=48000", "norewinds=1"});
    server_.control({"move-sink-input", "0", "headphones"});
    high.reset();
    EXPECT_TRUE(latestLevelsAre(0.2, 0));
}

TEST_F(OtherProgramsAudioTest, leavesOutThisProcess) {
    const pa_sample_spec format{PA_SAMPLE_FLOAT32NE, 48000, 1};
    auto* own =
        pa_simple_new(nullptr, "own", PA_STREAM_PLAYBACK, nullptr, "own", &format, nullptr, nullptr, nullptr);
    ASSERT_NE(own, nullptr);
    std::jthread player([own](const std::stop_token& stop) {
        const auto sound = tone(1000, 48000, 0.1);
        while (!stop.stop_requested())
            pa_simple_write(own, sound.data(), sound.size() * sizeof(float), nullptr);
        pa_simple_free(own);
    });
    start();
    const auto other = server_.play(tone(300, 16000, 60, 0.2));
    EXPECT_TRUE(latestLevelsAre(0.2, 0));
    EXPECT_LT(countAbove(0.25f, probe_.samples()), 1u);
}

TEST_F(OtherProgramsAudioTest, reportsALostServerOnce) {
    start();
    server_.crash();
    std::unique_lock lock(mutex_);
    ASSERT_TRUE(failed_.wait_for(lock, std::chrono::seconds(30), [&] { return error_ != nullptr; }));
    try {
        std::rethrow_exception(error_);
    } catch (const AudioError& error) {
        EXPECT_EQ(error.kind, AudioError::Case::serverLost);
    }
    lock.unlock();
    audio_.stop();
    EXPECT_THROW(audio_.start({}, {}), AudioError);
}

} // namespace
