#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

using namespace vantor;
using testing::Each;
using testing::FloatNear;

namespace {

constexpr float silence = -16.635532f;

std::vector<float> tone(std::size_t count) {
    std::vector<float> samples(count);
    for (std::size_t i = 0; i < count; ++i) samples[i] = float(std::sin(2 * M_PI * 1000 * double(i) / 16000));
    return samples;
}

std::span<const float> frameOf(const AudioMelSpectrogram::Flat& flat, std::size_t frame) {
    return std::span(flat.mel).subspan(frame * 128, 128);
}

} // namespace

TEST(AudioMelSpectrogram, MatchesReferenceValues) {
    AudioMelSpectrogram mel;
    EXPECT_NEAR(mel.getFilterbank()(0, 1), 0.0283775, 1e-6);
    EXPECT_EQ(mel.getFilterbank()(0, 2), 0);

    const auto sine = mel.computeFlatTransposed(tone(16000));
    EXPECT_EQ(sine.melLength, 101);
    EXPECT_EQ(sine.mel.size(), 101u * 128);
    const auto middle = frameOf(sine, 50);
    const auto peak = std::max_element(middle.begin(), middle.end());
    EXPECT_EQ(peak - middle.begin(), 42);
    EXPECT_NEAR(*peak, 3.8444, 0.001);

    std::vector<float> click(16000);
    EXPECT_THAT(mel.computeFlatTransposed(click).mel, Each(FloatNear(silence, 1e-5f)));
    click[0] = 1;
    const auto clicked = mel.computeFlatTransposed(click);
    EXPECT_NEAR(frameOf(clicked, 0)[0], -10.4160, 0.001);
    EXPECT_NEAR(frameOf(clicked, 0)[127], -2.0895, 0.001);
    EXPECT_THAT(frameOf(clicked, 2), Each(FloatNear(silence, 1e-5f)));
}

TEST(AudioMelSpectrogram, CountsFrames) {
    using Padding = AudioMelSpectrogram::PaddingMode;
    AudioMelSpectrogram mel;
    EXPECT_EQ(mel.computeFlatTransposed(tone(400), 0, Padding::prePadded).melLength, 1);
    const auto none = mel.computeFlatTransposed(tone(300), 0, Padding::prePadded);
    EXPECT_EQ(none.melLength, 0);
    EXPECT_EQ(none.numFrames, 1);
    EXPECT_EQ(none.mel, std::vector<float>(128));
    const auto more = mel.computeFlatTransposed(tone(16000), 0, Padding::center, 120);
    EXPECT_EQ(more.melLength, 120);
    EXPECT_THAT(frameOf(more, 119), Each(FloatNear(silence, 1e-5f)));

    AudioMelSpectrogram padded({.padTo = 8});
    const auto rounded = padded.computeFlatTransposed(tone(16000));
    EXPECT_EQ(rounded.numFrames, 104);
    EXPECT_THAT(frameOf(rounded, 101), Each(0));
    const auto byFilter = padded.computeFlat(tone(16000));
    EXPECT_EQ(byFilter.mel[42 * 104 + 50], frameOf(rounded, 50)[42]);
    EXPECT_THROW(AudioMelSpectrogram({.winLength = 513}), std::invalid_argument);
    EXPECT_THROW(AudioMelSpectrogram({.window = {1, 2}}), std::invalid_argument);
}

TEST(AudioMelSpectrogram, ChunksContinueTheStream) {
    AudioMelSpectrogram mel;
    const auto sound = tone(3200);
    const auto whole = mel.computeFlatTransposed(sound);
    const auto second = mel.computeFlatTransposed(std::span(sound).subspan(1600), sound[1599]);
    // Away from the seam, both cover the same samples.
    for (std::size_t i = 0; i < 128; ++i) EXPECT_NEAR(frameOf(whole, 15)[i], frameOf(second, 5)[i], 1e-4);
}

TEST(AudioMelSpectrogram, TreatsInvalidSamplesAsSilence) {
    AudioMelSpectrogram mel;
    std::vector<float> sound = tone(3200), broken = sound;
    for (const auto& [place, heard, given] :
         {std::tuple(100, 0.0f, NAN), {1000, 50.0f, 1e30f}, {3199, 0.0f, -INFINITY}}) {
        sound[std::size_t(place)] = heard;
        broken[std::size_t(place)] = given;
    }
    EXPECT_EQ(mel.computeFlat(broken, NAN).mel, mel.computeFlat(sound).mel);
    EXPECT_THAT(mel.compute(broken).values(), testing::ElementsAreArray(mel.compute(sound).values()));
}

TEST(AudioMelSpectrogram, TheSimpleFormHasNeitherPaddingNorEmphasis) {
    AudioMelSpectrogram plain({.preemph = 0});
    const auto sound = tone(512);
    const auto rows = plain.compute(sound);
    EXPECT_EQ(rows.rows(), 128u);
    EXPECT_EQ(rows.columns(), 1u);
    EXPECT_TRUE(plain.compute(tone(200)).values().empty());
    EXPECT_NEAR(*std::max_element(rows.values().begin(), rows.values().end()), rows(42, 0), 1e-6);
}
