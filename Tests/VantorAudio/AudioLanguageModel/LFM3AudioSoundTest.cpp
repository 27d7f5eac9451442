#include "VantorAudio/AudioLanguageModel/LFM3AudioConfig.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioEncoderPlanner.h"

#include <fmt/format.h>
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

/// Splits a recording, and returns the lengths of the pieces. Checks that they contain all samples, in order.
std::vector<std::size_t> pieceLengths(const std::vector<float>& sound) {
    std::vector<std::size_t> lengths;
    const float* next = sound.data();
    for (const auto& piece : LFM3AudioConfig::splitLongAudio(sound)) {
        EXPECT_EQ(piece.data(), next);
        next += piece.size();
        lengths.push_back(piece.size());
    }
    EXPECT_EQ(next, sound.data() + sound.size());
    return lengths;
}

constexpr std::size_t second = 16'000, quietTime = second / 50; ///< in samples

TEST(LFM3AudioSoundTest, SplitsRecordingsOfMoreThan40Seconds) {
    // Silence is equally quiet everywhere, so it is cut as early as possible: in the middle of the 20 ms that
    // begin after 25 s.
    constexpr std::size_t shortest = 25 * second + quietTime / 2;
    EXPECT_THAT(pieceLengths(std::vector<float>(40 * second)), ElementsAre(40 * second));
    EXPECT_THAT(pieceLengths(std::vector<float>(40 * second + 1)),
                ElementsAre(shortest, 40 * second + 1 - shortest));
    EXPECT_THAT(pieceLengths(std::vector<float>(65 * second)),
                ElementsAre(shortest, shortest, 65 * second - 2 * shortest));
}

TEST(LFM3AudioSoundTest, CutsInTheMiddleOfTheQuietest20Milliseconds) {
    std::vector<float> sound = tone(65 * second);
    std::fill_n(sound.begin() + 27 * second, quietTime, 0.0f);
    EXPECT_EQ(pieceLengths(sound).front(), 27 * second + quietTime / 2);
    sound[26 * second] = NAN;
    EXPECT_EQ(pieceLengths(sound).front(), 27 * second + quietTime / 2)
        << "an invalid sample changes nothing";
}

TEST(LFM3AudioSoundTest, FramesHoldTheLoudnessOfEachBand) {
    LFM3AudioLogMel mel;
    const auto loudness = [](double energy) { return float(std::log10(energy) / 4 + 1); };
    const LFM3AudioMelBuffer constant = mel(std::vector<float>(400, 1.0f)), sine = mel(tone(/*samples=*/400));
    // The 400 samples of a frame fade in and out, which turns a constant into a tone of 40 Hz. A tone's
    // amplitude in the spectrum is 400 / 4. The factors are the bands' weights for the tone's frequency.
    constexpr double energy = 100 * 100;
    EXPECT_NEAR(constant.data[0], loudness(0.01237 * energy), 0.001);
    EXPECT_NEAR(constant.data[1], loudness(0.03039 * energy), 0.001);
    const auto loudest = std::max_element(sine.data.begin(), sine.data.end());
    EXPECT_EQ(loudest - sine.data.begin(), 42) << "the band around 1000 Hz";
    EXPECT_NEAR(*loudest, loudness(0.03161 * energy), 0.001);
}

TEST(LFM3AudioSoundTest, PadsTheLastFrame) {
    LFM3AudioLogMel mel;
    const float silence = std::log10(1e-12f) / 4 + 1; // the energy is never less than 1e-12
    // A frame has 400 samples, and the next one begins after 160.
    for (const auto& [samples, frames] :
         {std::pair(0, 1), {399, 1}, {400, 1}, {401, 2}, {560, 2}, {561, 3}}) {
        const LFM3AudioMelBuffer silent = mel(std::vector<float>(std::size_t(samples)));
        EXPECT_EQ(silent.frames, frames) << samples;
        EXPECT_THAT(silent.data, Each(FloatNear(silence, 1e-5f)));
    }
    EXPECT_EQ(mel.frames(std::vector<float>(399)).frames, 0) << "this function returns only complete frames";
}

TEST(LFM3AudioSoundTest, StreamedSoundYieldsTheSameFrames) {
    LFM3AudioLogMel mel;
    // The first frame ends after 400 samples, and the second one after 560.
    for (const std::size_t length : {0, 1, 400, 401, 560, 5000}) {
        const std::vector<float> sound = tone(length);
        for (const std::size_t samplesPerPush : {1, 160, 241, 5000}) {
            LFM3AudioMelStream stream(mel);
            LFM3AudioMelBuffer joined;
            for (std::size_t start = 0; start < length; start += samplesPerPush) {
                const auto piece = std::span(sound).subspan(start, std::min(samplesPerPush, length - start));
                joined.append(stream.push(piece, /*isFinal=*/false));
            }
            joined.append(stream.push({}, /*isFinal=*/true));
            EXPECT_EQ(joined.data, mel(sound).data) << length << " " << samplesPerPush;
            EXPECT_EQ(stream.push(sound, /*isFinal=*/false).frames, 0) << "the stream is over";
        }
    }
}

// The encoder turns 8 frames into a token. In most of these tests, a call gets 16 new frames, for two tokens.
// Before these, it gets the last 8 frames of the previous call.

/// Returns frames with this loudness in all bands.
LFM3AudioMelBuffer frames(int count, float loudness = 0) {
    return {std::vector<float>(std::size_t(128 * count), loudness), count};
}

/// Returns the values as text, with a blank after those of each token: "0000 1111 1111".
std::string textOf(std::span<const float> values, std::size_t valuesPerToken) {
    std::string text;
    for (std::size_t i = 0; i < values.size(); ++i)
        text += fmt::format("{}{}", i > 0 && i % valuesPerToken == 0 ? " " : "", values[i]);
    return text;
}

TEST(LFM3AudioEncoderPlannerTest, CallsBeginWithTheEndOfThePreviousOne) {
    LFM3AudioEncoderPlanner planner(/*tokensPerCall=*/2);
    const auto firstBand = [](const LFM3AudioEncoderCall& call) {
        return textOf(std::span(call.mel).first(3 * 8), 8);
    };
    EXPECT_TRUE(planner.push(frames(13, /*loudness=*/5), /*isFinal=*/false).empty())
        << "a call needs 16 new frames";
    const auto first = planner.push(frames(7, /*loudness=*/6), /*isFinal=*/false);
    ASSERT_EQ(first.size(), 1u);
    EXPECT_EQ(firstBand(first[0]), "00000000 55555555 55555666");
    const auto second = planner.push(frames(12, /*loudness=*/7), /*isFinal=*/false);
    ASSERT_EQ(second.size(), 1u);
    EXPECT_EQ(firstBand(second[0]), "55555666 66667777 77777777");
}

TEST(LFM3AudioEncoderPlannerTest, MasksPadding) {
    LFM3AudioEncoderPlanner planner(/*tokensPerCall=*/2);
    const auto first = planner.push(frames(16), /*isFinal=*/false).at(0),
               second = planner.push(frames(16), /*isFinal=*/false).at(0),
               last = planner.push(frames(3), /*isFinal=*/true).at(0);
    // `m1` has a value for every 2 frames, and `m2` for every 4: 1 for sound, and 0 for padding. The first 8
    // frames are from the previous call.
    EXPECT_EQ(textOf(first.m1, 4), "0000 1111 1111") << "there was no call before";
    EXPECT_EQ(textOf(first.m2, 2), "00 11 11");
    EXPECT_EQ(textOf(second.m1, 4), "1111 1111 1111");
    EXPECT_EQ(textOf(second.m2, 2), "11 11 11");
    EXPECT_EQ(textOf(last.m1, 4), "1111 1100 0000");
    EXPECT_EQ(last.outputRows, 1) << "all 3 frames belong to the same token";
    EXPECT_TRUE(planner.push(frames(99), /*isFinal=*/true).empty()) << "the stream is over";
}

TEST(LFM3AudioEncoderPlannerTest, TokensSeeAtMost31EarlierOnes) {
    // Returns how many earlier tokens a call's token sees. It also sees itself, but no later token.
    const auto earlierTokensSeenBy = [](std::size_t token, const LFM3AudioEncoderCall& call) {
        // The mask has a row for each token, with 31 columns for earlier tokens and 2 for those of the call.
        const auto row = std::span(call.mask).subspan(token * (31 + 2), 31 + 2);
        const auto seenCount = std::count(row.begin(), row.end(), 0);               // 0 means visible
        const auto latest = row.first(31 + token + 1).last(std::size_t(seenCount)); // up to the token itself
        EXPECT_EQ(std::count(latest.begin(), latest.end(), 0), seenCount) << "it sees the latest ones";
        return seenCount - 1;
    };
    LFM3AudioEncoderPlanner planner(/*tokensPerCall=*/2);
    // A call gets 16 frames, for two tokens. So before the last of these 20 calls, there are 38 tokens.
    const auto first = planner.push(frames(16), /*isFinal=*/false),
               later = planner.push(frames(19 * 16), /*isFinal=*/false);
    EXPECT_EQ(earlierTokensSeenBy(0, first.front()), 0);
    EXPECT_EQ(earlierTokensSeenBy(1, first.front()), 1);
    EXPECT_EQ(earlierTokensSeenBy(0, later.front()), 2);
    EXPECT_EQ(earlierTokensSeenBy(0, later.back()), 31);
    EXPECT_EQ(earlierTokensSeenBy(1, later.back()), 31);
}

TEST(LFM3AudioEncoderPlannerTest, ReturnsATokenForEvery8Frames) {
    // `tokenCounts` says how many tokens each call returns. The last token may have fewer frames.
    for (const auto& [frameCount, tokenCounts] : std::vector<std::pair<int, std::vector<std::int64_t>>>{
             {0, {0}}, {3, {1}}, {25 * 8, {25}}, {25 * 8 + 1, {25, 1}}}) {
        std::vector<std::int64_t> outputs;
        for (const auto& call :
             LFM3AudioEncoderPlanner(/*tokensPerCall=*/25).push(frames(frameCount), /*isFinal=*/true))
            outputs.push_back(call.outputRows);
        EXPECT_EQ(outputs, tokenCounts) << frameCount;
    }
}

} // namespace
