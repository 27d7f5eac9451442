#include "LavenaCore/Calls/QuietSpeechDetector.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>
#include <random>

using namespace lavena;

namespace {

using Sound = std::function<float(int)>; ///< returns the sample at an index; the level is about 1

float hum(int at) {
    float sample = 0;
    for (int harmonic = 1; harmonic <= 12; ++harmonic)
        sample +=
            std::sin(float(at % 16'000) * float(harmonic * 130) * 2 * std::numbers::pi_v<float> / 16'000) /
            float(harmonic);
    return sample * 1.1f;
}

/// Five syllables a second.
float voice(int at) { return hum(at) * (1.5f - float(at % 3'200) / 3'200); }

float breath(int) {
    static std::mt19937 random;
    return std::normal_distribution<float>()(random);
}

/// A plate that is put down again and again.
float dishes(int at) {
    return std::sin(float(at % 160) * 5'300 * 2 * std::numbers::pi_v<float> / 16'000) *
           (2.4f - float(at % 6'400) / 2'700);
}

float rumble(int at) { return std::sin(float(at) * 30 * 2 * std::numbers::pi_v<float> / 16'000) * 1.4f; }

/// Feeds the microphone with one second of the sound and one of silence, in pieces as from a device.
void feed(QuietSpeechDetector& microphone, const Sound& sound, float level, bool othersSpeak = false) {
    for (int at = 0; at < 32'000; at += 1600) {
        std::vector<float> samples(1600);
        for (int i = 0; i < 1600; ++i) samples[std::size_t(i)] = at < 16'000 ? sound(at + i) * level : 0;
        microphone.feed(samples, microphone.sensitiveSegmenter().position(), othersSpeak);
    }
}

TEST(MicrophoneLevelTests, OnlyTheUsersQuietVoiceLowersTheThreshold) {
    const float usual = SpeechSegmenter::Config().minThreshold;
    const struct {
        const char* what;
        Sound sound;
        float level;
        bool othersSpeak, isQuiet;
    } cases[] = {
        {"his voice", voice, 0.0035f, false, true},
        {"his voice at a usual level", voice, 0.03f, false, false},
        {"the others in his headphones", voice, 0.0035f, true, false},
        {"breath", breath, 0.0035f, false, false},
        {"steps", rumble, 0.0035f, false, false},
        {"an offset", [](int) { return 1; }, 0.0035f, false, false},
        {"a phone that buzzes", hum, 0.0035f, false, false},
    };
    for (const auto& heard : cases) {
        QuietSpeechDetector microphone;
        EXPECT_EQ(microphone.minThreshold(), usual);
        for (int i = 0; i < 3; ++i) feed(microphone, heard.sound, heard.level, heard.othersSpeak);
        EXPECT_EQ(microphone.minThreshold() < usual, heard.isQuiet) << heard.what;
    }
}

TEST(MicrophoneLevelTests, AmplifiesVoicesButNotNoise) {
    const Sound words = [](int at) { return at % 8'000 < 6'000 ? voice(at) : 0; };
    const Sound besideHum = [&](int at) { return (at % 48'000 < 22'000 ? words(at) : 0) + 0.1f * hum(at); };
    const auto beside = [&](float other) -> Sound {
        return [&, other](int at) { return words(at) * (at % 160'000 < 96'000 ? 1 : other); };
    };
    const struct {
        const char* what;
        Sound sound;
        float level, raised;
    } cases[] = {
        {"a usual voice", words, 0.03f, 0.03f},
        {"far away", words, 0.003f, 0.025f},
        {"hardly turned up", words, 0.0005f, 0.025f},
        {"with pauses in which something hums", besideHum, 0.003f, 0.025f},
        {"one speaker close, one far away", beside(0.1f), 0.01f, 0.15f},
        {"one speaker at the microphone, one hardly heard", beside(0.02f), 0.1f, 0.5f},
        {"breath", breath, 0.001f, 0.001f},
        {"dishes", dishes, 0.001f, 0.001f},
        {"a fan that hums", [](int at) { return hum(at) + 0.5f * breath(at); }, 0.001f, 0.001f},
    };
    for (const auto& [what, sound, level, raised] : cases) {
        std::vector<float> recording(20 * 16'000);
        for (std::size_t i = 0; i < recording.size(); ++i) recording[i] = sound(int(i)) * level;
        EXPECT_NEAR(QuietSpeechDetector::gain(recording) * level / raised, 1, 0.2) << what;
    }
}

TEST(MicrophoneLevelTests, NoisesDoNotDelayTheLowerThreshold) {
    QuietSpeechDetector microphone;
    const float usual = microphone.minThreshold();
    for (int i = 0; i < 5; ++i) feed(microphone, breath, 0.0035f);
    feed(microphone, voice, 0.0035f);
    EXPECT_LT(microphone.minThreshold(), usual);
}

TEST(MicrophoneLevelTests, ANormalVoiceRestoresTheThresholdAtOnce) {
    QuietSpeechDetector microphone;
    for (int i = 0; i < 10; ++i) feed(microphone, voice, 0.0035f);
    const float low = microphone.minThreshold();
    QuietSpeechDetector turnedUp = microphone;
    feed(turnedUp, voice, 0.03f);
    EXPECT_GT(turnedUp.minThreshold(), low);

    for (int i = 0; i < 3; ++i) feed(microphone, voice, 0.0035f, true);
    EXPECT_EQ(microphone.minThreshold(), low) << "he may speak with them, too";
    for (int i = 0; i < 15; ++i) feed(microphone, voice, 0.0035f, true);
    EXPECT_GT(microphone.minThreshold(), low);
}

} // namespace
