#include "VantorAudio/AudioLanguageModel/LFM3AudioConfig.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioEncoderPlanner.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numbers>

using namespace vantor;
using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

namespace {

std::vector<float> tone(std::size_t samples) {
    std::vector<float> sound(samples);
    for (std::size_t i = 0; i < samples; ++i)
        sound[i] = std::sin(2 * std::numbers::pi_v<float> * 1000 * float(i) / 16000);
    return sound;
}

/// Returns the first and last position of the mask that have this value. Checks that all between them do too.
std::pair<int, int> open(std::span<const float> mask, float value) {
    const auto first = std::find(mask.begin(), mask.end(), value);
    const auto last = std::find(mask.rbegin(), mask.rend(), value).base();
    EXPECT_EQ(std::count(first, last, value), last - first);
    return {int(first - mask.begin()), int(last - mask.begin()) - 1};
}

TEST(LFM3AudioSoundTest, SplitsLongRecordingsAtTheQuietestPoint) {
    const auto cuts = [](const std::vector<float>& sound) {
        std::vector<std::size_t> lengths;
        const float* next = sound.data();
        for (const auto& piece : LFM3AudioConfig::splitLongAudio(sound)) {
            EXPECT_EQ(piece.data(), next);
            next += piece.size();
            lengths.push_back(piece.size());
        }
        EXPECT_EQ(next, sound.data() + sound.size());
        return lengths;
    };
    EXPECT_THAT(cuts(std::vector<float>(640'000)), ElementsAre(640'000));
    EXPECT_THAT(cuts(std::vector<float>(640'001)), ElementsAre(400'160, 239'841));
    EXPECT_THAT(cuts(std::vector<float>(65 * 16'000)), ElementsAre(400'160, 400'160, 239'680));
    std::vector<float> loud = tone(65 * 16'000);
    std::fill_n(loud.begin() + 27 * 16'000, 320, 0.0f);
    EXPECT_EQ(cuts(loud).front(), 27 * 16'000 + 160u);
    loud[26 * 16'000] = NAN;
    EXPECT_EQ(cuts(loud).front(), 27 * 16'000 + 160u);
}

TEST(LFM3AudioSoundTest, FramesHoldTheLoudnessOfEachBand) {
    LFM3AudioLogMel mel;
    const LFM3AudioMelBuffer steady = mel(std::vector<float>(400, 1.0f)), sine = mel(tone(400));
    EXPECT_NEAR(steady.data[0], 1.523, 0.001);
    EXPECT_NEAR(steady.data[1], 1.621, 0.001);
    const auto loudest = std::max_element(sine.data.begin(), sine.data.end());
    EXPECT_EQ(loudest - sine.data.begin(), 42);
    EXPECT_NEAR(*loudest, 1.625, 0.001);
    for (const auto& [samples, frames] :
         {std::pair(0, 1), {399, 1}, {400, 1}, {401, 2}, {560, 2}, {561, 3}}) {
        const LFM3AudioMelBuffer silence = mel(std::vector<float>(std::size_t(samples)));
        EXPECT_EQ(silence.frames, frames) << samples;
        EXPECT_THAT(silence.data, Each(FloatNear(-2, 1e-5f)));
    }
    EXPECT_EQ(mel.frames(std::vector<float>(399)).frames, 0);
}

TEST(LFM3AudioSoundTest, StreamedSoundYieldsTheSameFrames) {
    LFM3AudioLogMel mel;
    for (const std::size_t length : {0, 1, 400, 401, 560, 5000}) {
        const std::vector<float> sound = tone(length);
        for (const std::size_t piece : {1, 160, 241, 5000}) {
            LFM3AudioMelStream stream(mel);
            LFM3AudioMelBuffer joined;
            for (std::size_t start = 0; start < length; start += piece)
                joined.append(
                    stream.push(std::span(sound).subspan(start, std::min(piece, length - start)), false));
            joined.append(stream.push({}, true));
            EXPECT_EQ(joined.data, mel(sound).data) << length << " " << piece;
            EXPECT_EQ(stream.push(sound, false).frames, 0);
        }
    }
}

TEST(LFM3AudioSoundTest, MasksPaddingAndDistantFrames) {
    const auto frames = [](int count, float value = 0) {
        return LFM3AudioMelBuffer{std::vector<float>(std::size_t(128 * count), value), count};
    };
    LFM3AudioEncoderPlanner planner(2);
    EXPECT_TRUE(planner.push(frames(13, 5), false).empty());
    const auto first = planner.push(frames(7, 6), false);
    ASSERT_EQ(first.size(), 1u);
    EXPECT_EQ(open(first[0].m1, 1), std::pair(4, 11));
    EXPECT_EQ(open(first[0].m2, 1), std::pair(2, 5));
    EXPECT_EQ(open(std::span(first[0].mask).first(33), 0), std::pair(31, 31));
    EXPECT_EQ(open(std::span(first[0].mask).last(33), 0), std::pair(31, 32));
    EXPECT_THAT(std::vector(first[0].mel.begin(), first[0].mel.begin() + 24),
                ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 6, 6, 6));

    // The four frames left over begin the next call, after the last eight frames of this one.
    const auto second = planner.push(frames(12, 7), false);
    ASSERT_EQ(second.size(), 1u);
    EXPECT_EQ(open(second[0].m1, 1), std::pair(0, 11));
    EXPECT_EQ(open(second[0].m2, 1), std::pair(0, 5));
    EXPECT_EQ(open(std::span(second[0].mask).first(33), 0), std::pair(29, 31));
    EXPECT_THAT(std::vector(second[0].mel.begin(), second[0].mel.begin() + 24),
                ElementsAre(5, 5, 5, 5, 5, 6, 6, 6, 6, 6, 6, 6, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7));

    const auto rest = planner.push(frames(16 * 18 + 3), true);
    ASSERT_EQ(rest.size(), 19u);
    EXPECT_EQ(open(std::span(rest[17].mask).first(33), 0), std::pair(0, 31));
    EXPECT_EQ(open(std::span(rest[17].mask).last(33), 0), std::pair(1, 32));
    EXPECT_EQ(rest[18].outputRows, 1);
    EXPECT_EQ(open(rest[18].m1, 1), std::pair(0, 5));
    EXPECT_TRUE(planner.push(frames(99), true).empty());

    for (const auto& [count, rows] : std::vector<std::pair<int, std::vector<std::int64_t>>>{
             {0, {0}}, {3, {1}}, {200, {25}}, {201, {25, 1}}}) {
        std::vector<std::int64_t> outputs;
        for (const auto& call : LFM3AudioEncoderPlanner(25).push(frames(count), true))
            outputs.push_back(call.outputRows);
        EXPECT_EQ(outputs, rows) << count;
    }
}

} // namespace
