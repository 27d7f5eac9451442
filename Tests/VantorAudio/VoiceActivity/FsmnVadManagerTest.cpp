#include "VantorAudio/VoiceActivity/FsmnVadManager.h"

#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
using scripted::Array;
using testing::ElementsAre;

namespace {

constexpr int samplesPerMs = 16, samplesPerFrame = 10 * samplesPerMs;

/// A segment begins 350 ms before the frame in which speech is noticed. This is the 15th frame of the speech.
/// The segment ends 130 ms after the speech.
constexpr std::int64_t timeBeforeNotice = 350, marginBefore = timeBeforeNotice - 14 * 10, marginAfter = 130;

/// Returns a detector that hears speech in loud sound, and otherwise reports this probability of silence. Its
/// front end turns the first sample of each frame into the frame's features, but stops after `maxFrames`.
FsmnVadManager loudnessDetector(float silenceProbability = 0.9f, std::int64_t maxFrames = INT64_MAX) {
    return FsmnVadManager(
        {scripted::model({{"waveform", {{1, -1}}}},
                         [=](const scripted::Given& input) -> scripted::Answer {
                             const Array sound = input.at("waveform");
                             const std::int64_t frames = std::min(sound.count() / samplesPerFrame, maxFrames);
                             const Array features({1, frames, 400}, scripted::float32);
                             for (std::int64_t i = 0; i < frames; ++i)
                                 features.set({0, i, 0}, sound[i * samplesPerFrame]);
                             return {{"features", features}};
                         }),
         scripted::model({{"feats", {{1, -1, 400}}}}, [=](const scripted::Given& input) -> scripted::Answer {
             const Array features = input.at("feats");
             const std::int64_t frames = features.shape()[1];
             EXPECT_TRUE(frames == 512 || frames == 1024 || frames == 2048 || frames == 3072)
                 << "the real scorer doesn't accept this length: " << frames;
             const Array scores({1, frames, 3}, scripted::float32);
             for (std::int64_t i = 0; i < frames; ++i) {
                 const bool isLoud = features[{0, i, 0}] > 3000; // the frame's first sample, with 16 bits
                 scores.set({0, i, 0}, isLoud ? 0.1 : double(silenceProbability));
             }
             return {{"scores", scores}};
         })});
}

/// Returns 40 s with loud sound from 29.9 s to 31 s. The detector processes about 30 s at once.
std::vector<float> recording() {
    std::vector<float> sound(40'000 * samplesPerMs);
    std::fill(sound.begin() + 29'900 * samplesPerMs, sound.begin() + 31'000 * samplesPerMs, 0.5f);
    return sound;
}

TEST(FsmnVadManagerTest, FindsSpeechBetweenSilences) {
    const struct {
        int speechFrames, silentFrames;
        std::vector<FsmnVadSegment> expected;
    } cases[] = {
        {100, 0, {{0, 1000}}},
        {100, 100, {{0, 1000 + marginAfter}}},
        // Shorter speech than 15 frames isn't noticed.
        {14, 200, {}},
        {15, 200, {{0, 150 + marginAfter}}},
        {0, 0, {}},
        // A segment ends after a minute. Speech is noticed again in the next frame, at 60.01 s. So the next
        // segment begins 350 ms before that, and overlaps with the first one.
        {7000, 0, {{0, 60'000}, {60'010 - timeBeforeNotice, 70'000}}},
    };
    for (const auto& [speechFrames, silentFrames, expected] : cases) {
        std::vector<float> silenceProbabilities(std::size_t(speechFrames), 0.2f);
        silenceProbabilities.resize(std::size_t(speechFrames + silentFrames), 0.9f);
        EXPECT_EQ(FsmnVadManager::decide(silenceProbabilities), expected)
            << speechFrames << " " << silentFrames;
    }
}

TEST(FsmnVadManagerTest, JoinsTheChunksOfALongRecording) {
    EXPECT_THAT(loudnessDetector().detect(recording()),
                ElementsAre(FsmnVadSegment{29'900 - marginBefore, 31'000 + marginAfter}));
    EXPECT_THAT(loudnessDetector().detect(std::vector<float>(100)), testing::IsEmpty());
}

TEST(FsmnVadManagerTest, RejectsChunksWithTooFewFrames) {
    // Neighbouring chunks share two frames. With only these, the next chunk would begin at the same place.
    EXPECT_THROW(loudnessDetector(/*silenceProbability=*/0.9f, /*maxFrames=*/2).detect(recording()),
                 ASRError);
}

TEST(FsmnVadManagerTest, FailsOnlyIfAllProbabilitiesAreNaN) {
    const FsmnVadManager detector = loudnessDetector(/*silenceProbability=*/NAN);
    EXPECT_THROW(detector.detect(std::vector<float>(16'000)), ASRError);
    EXPECT_THAT(detector.detect(recording()), testing::SizeIs(1));
}

} // namespace
