#include "LavenaCore/Calls/QuietSpeechDetector.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>
#include <random>

using namespace lavena;

namespace {

using Sound = std::function<float(int)>; ///< returns the sample at an index; the level is about 1

/// A steady tone of 130 Hz with its harmonics.
float hum(int at) {
    float sample = 0;
    for (int harmonic = 1; harmonic <= 12; ++harmonic)
        sample +=
            std::sin(float(at % 16'000) * float(harmonic * 130) * 2 * std::numbers::pi_v<float> / 16'000) /
            float(harmonic);
    return sample * 1.1f;
}

/// A hum that fades five times a second, like syllables.
float voice(int at) { return hum(at) * (1.5f - float(at % 3'200) / 3'200); }

float breath(int) {
    static std::mt19937 random;
    return std::normal_distribution<float>()(random);
}

/// A plate that is put down every 0.4 s: a tone of 5300 Hz that fades.
float dishes(int at) {
    const float fading = 2.4f - float(at % 6'400) / 2'700; // to nearly 0; on average, the level is about 1
    // The tone repeats every 160 samples, and sin() is more exact for small numbers.
    return std::sin(float(at % 160) * 5'300 * 2 * std::numbers::pi_v<float> / 16'000) * fading;
}

/// A tone of 30 Hz. The factor gives it a level of about 1.
float rumble(int at) { return std::sin(float(at) * 30 * 2 * std::numbers::pi_v<float> / 16'000) * 1.4f; }

constexpr float quiet = 0.0035f, usual = 0.03f; // levels of sounds

/// Feeds the detector with one second of the sound and one of silence, in pieces as from a device.
void feed(QuietSpeechDetector& detector, const Sound& sound, float level, bool othersSpeak = false) {
    for (int at = 0; at < 32'000; at += 1600) {
        std::vector<float> samples(1600);
        for (int i = 0; i < 1600; ++i) samples[std::size_t(i)] = at < 16'000 ? sound(at + i) * level : 0;
        detector.feed(samples, detector.sensitiveSegmenter().position(), othersSpeak);
    }
}

TEST(QuietSpeechDetectorTests, OnlyTheUsersQuietVoiceLowersTheThreshold) {
    const float usualThreshold = SpeechSegmenter::Config().minThreshold;
    const struct {
        const char* what;
        Sound sound;
        float level;
        bool lowersThreshold = false;
        bool othersSpeak = false;
    } cases[] = {
        {.what = "the user's voice", .sound = voice, .level = quiet, .lowersThreshold = true},
        {"the user's voice at the usual level", voice, usual},
        {.what = "the others in the user's headphones", .sound = voice, .level = quiet, .othersSpeak = true},
        {"breath", breath, quiet},
        {"steps", rumble, quiet},
        {"a constant that the sound card adds", [](int) { return 1; }, quiet},
        {"a phone that buzzes", hum, quiet},
    };
    for (const auto& heard : cases) {
        QuietSpeechDetector detector;
        EXPECT_EQ(detector.minThreshold(), usualThreshold);
        for (int i = 0; i < 3; ++i) feed(detector, heard.sound, heard.level, heard.othersSpeak);
        EXPECT_EQ(detector.minThreshold() < usualThreshold, heard.lowersThreshold) << heard.what;
    }
}

TEST(QuietSpeechDetectorTests, AmplifiesVoicesButNotNoise) {
    const Sound words = [](int at) { return at % 8'000 < 6'000 ? voice(at) : 0; };
    const Sound besideHum = [&](int at) { return (at % 48'000 < 22'000 ? words(at) : 0) + 0.1f * hum(at); };
    /// Two people take turns. The second one is heard at `secondLevel` times the level of the first.
    const auto twoSpeakers = [&](float secondLevel) -> Sound {
        return [&, secondLevel](int at) { return words(at) * (at % 160'000 < 96'000 ? 1 : secondLevel); };
    };
    // Quiet voices are made clear, but louder ones shouldn't exceed `loudest`.
    constexpr float clear = 0.025f, loudest = 0.15f;
    const struct {
        const char* what;
        Sound sound;
        float level, amplifiedLevel; ///< of the first speaker
    } cases[] = {
        {"a usual voice", words, usual, usual},
        {"far away", words, 0.003f, clear},
        {"a microphone that is turned down", words, 0.0005f, clear},
        {"with pauses in which something hums", besideHum, 0.003f, clear},
        {"one speaker close, one far away", twoSpeakers(0.1f), 0.01f, loudest},
        // To be heard, the second voice needs at least 0.01. So the first one gets louder than `loudest`.
        {"one speaker at the microphone, one hardly heard", twoSpeakers(0.02f), 0.1f, 0.01f / 0.02f},
        {"breath", breath, 0.001f, 0.001f},
        {"dishes", dishes, 0.001f, 0.001f},
        {"a fan that hums", [](int at) { return hum(at) + 0.5f * breath(at); }, 0.001f, 0.001f},
    };
    for (const auto& [what, sound, level, amplifiedLevel] : cases) {
        std::vector<float> recording(20 * 16'000);
        for (std::size_t i = 0; i < recording.size(); ++i) recording[i] = sound(int(i)) * level;
        EXPECT_NEAR(QuietSpeechDetector::gain(recording) * level / amplifiedLevel, 1, 0.2) << what;
    }
}

TEST(QuietSpeechDetectorTests, NoisesDoNotDelayTheLowerThreshold) {
    QuietSpeechDetector detector;
    const float usualThreshold = detector.minThreshold();
    for (int i = 0; i < 5; ++i) feed(detector, breath, quiet);
    feed(detector, voice, quiet);
    EXPECT_LT(detector.minThreshold(), usualThreshold);
}

TEST(QuietSpeechDetectorTests, ANormalVoiceRestoresTheThresholdAtOnce) {
    QuietSpeechDetector detector;
    for (int i = 0; i < 10; ++i) feed(detector, voice, quiet);
    const float lowThreshold = detector.minThreshold();
    QuietSpeechDetector afterNormalVoice = detector;
    feed(afterNormalVoice, voice, usual);
    EXPECT_GT(afterNormalVoice.minThreshold(), lowThreshold);

    // A quiet voice that is heard while the others speak may be theirs. If that happens often, the quiet
    // voice from before was probably theirs, too, and the threshold rises again.
    for (int i = 0; i < 3; ++i) feed(detector, voice, quiet, /*othersSpeak=*/true);
    EXPECT_EQ(detector.minThreshold(), lowThreshold);
    for (int i = 0; i < 15; ++i) feed(detector, voice, quiet, /*othersSpeak=*/true);
    EXPECT_GT(detector.minThreshold(), lowThreshold);
}

} // namespace
