#include "VantorAudio/VoiceActivity/FsmnVadManager.h"

#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
using scripted::Array;
using testing::ElementsAre;

namespace {

/// One feature frame per 10 ms, which holds its first sample. The scorer takes quiet frames for silence.
FsmnVadManager quietIsSilence(std::int64_t missingFrames = 0, float silence = 0.9f) {
    return FsmnVadManager(
        {scripted::model({{"waveform", {{1, -1}}}},
                         [=](const scripted::Given& input) -> scripted::Answer {
                             const Array sound = input.at("waveform");
                             const std::int64_t frames =
                                 std::max<std::int64_t>(0, sound.count() / 160 - missingFrames);
                             const Array features({1, frames, 400}, scripted::float32);
                             for (std::int64_t i = 0; i < frames; ++i)
                                 features.data<float>()[i * 400] = sound.data<float>()[i * 160];
                             return {{"features", features}};
                         }),
         scripted::model({{"feats", {{1, -1, 400}}}}, [=](const scripted::Given& input) -> scripted::Answer {
             const Array features = input.at("feats");
             const std::int64_t frames = features.shape()[1];
             EXPECT_TRUE(frames == 512 || frames == 1024 || frames == 2048 || frames == 3072) << frames;
             const Array scores({1, frames, 3}, scripted::float32);
             for (std::int64_t i = 0; i < frames; ++i)
                 scores.data<float>()[i * 3] = features.data<float>()[i * 400] > 3000 ? 0.1f : silence;
             return {{"scores", scores}};
         })});
}

TEST(FsmnVadManagerTest, FindsSpeechBetweenSilences) {
    const struct {
        int speech, silence;
        std::vector<FsmnVadSegment> expected;
    } cases[] = {
        {100, 0, {{0, 1000}}},
        {100, 100, {{0, 1130}}},
        {14, 200, {}},
        {15, 200, {{0, 280}}},
        {0, 0, {}},
        {7000, 0, {{0, 60'000}, {59'660, 70'000}}},
    };
    for (const auto& [speech, silence, expected] : cases) {
        std::vector<float> probabilities(std::size_t(speech), 0.2f);
        probabilities.resize(std::size_t(speech + silence), 0.9f);
        EXPECT_EQ(FsmnVadManager::decide(probabilities), expected) << speech << " " << silence;
    }
}

TEST(FsmnVadManagerTest, JoinsTheChunksOfALongRecording) {
    // Speech from 29.9 s to 31 s crosses the point where the front end starts over.
    std::vector<float> sound(40 * 16'000);
    std::fill(sound.begin() + 2990 * 160, sound.begin() + 3100 * 160, 0.5f);
    EXPECT_THAT(quietIsSilence().detect(sound), ElementsAre(FsmnVadSegment{29'690, 31'130}));
    EXPECT_THAT(quietIsSilence().detect(std::vector<float>(100)), testing::IsEmpty());
    // A front end that hardly advances would never finish.
    EXPECT_THROW(quietIsSilence(3050).detect(sound), ASRError);

    // If all scores are NaN, that is an error and not silence. A few valid ones are enough.
    EXPECT_THROW(quietIsSilence(0, NAN).detect(std::vector<float>(16'000)), ASRError);
    EXPECT_THAT(quietIsSilence(0, NAN).detect(sound), testing::SizeIs(1));
}

} // namespace
