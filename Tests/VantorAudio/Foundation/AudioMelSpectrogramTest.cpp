#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

using namespace vantor;
using testing::Each;
using testing::FloatNear;

namespace {

constexpr std::size_t filters = 128;      ///< values per frame
const float silence = std::log(0x1p-24f); ///< see AudioMelSpectrogram::Settings::logFloor

/// Returns a tone of 1000 Hz.
std::vector<float> tone(std::size_t count) {
    std::vector<float> samples(count);
    for (std::size_t i = 0; i < count; ++i) samples[i] = float(std::sin(2 * M_PI * 1000 * double(i) / 16000));
    return samples;
}

constexpr std::size_t toneFilter = 42; ///< the filter in which the tone is loudest

std::span<const float> frameOf(const AudioMelSpectrogram::Flat& transposed, std::size_t frame) {
    return std::span(transposed.mel).subspan(frame * filters, filters);
}

} // namespace

TEST(AudioMelSpectrogram, FiltersAreTriangles) {
    // On the mel scale, the first of 128 filters ends at 46.8 Hz. The area of a triangle is 1.
    constexpr double end = 46.7656, middle = end / 2, height = 1 / middle;
    constexpr double frequency = 16000.0 / 512; // the spectrum's second frequency; the first one is 0
    AudioMelSpectrogram mel;
    EXPECT_NEAR(mel.getFilterbank()(0, 1), height * (end - frequency) / middle, 1e-6);
    EXPECT_EQ(mel.getFilterbank()(0, 2), 0) << "the next frequency is above the end";
}

TEST(AudioMelSpectrogram, HoldsTheLoudnessInEachFilter) {
    // Networks only understand the scale with which they were trained, so this test checks some exact values.
    AudioMelSpectrogram mel;
    const auto sine = mel.computeFlatTransposed(tone(16000));
    EXPECT_EQ(sine.melLength, 16000 / 160 + 1); // a frame every 160 samples
    EXPECT_EQ(sine.mel.size(), 101 * filters);
    const auto middle = frameOf(sine, 50);
    const auto peak = std::max_element(middle.begin(), middle.end());
    EXPECT_EQ(peak - middle.begin(), toneFilter);
    EXPECT_NEAR(*peak, 3.8444, 0.001);

    std::vector<float> click(16000);
    EXPECT_THAT(mel.computeFlatTransposed(click).mel, Each(FloatNear(silence, 1e-5f)));
    click[0] = 1;
    const auto clicked = mel.computeFlatTransposed(click);
    // A click contains all frequencies equally, but the emphasis weakens the low ones. The expected values
    // follow from the formulas for the emphasis and the filters.
    EXPECT_NEAR(frameOf(clicked, 0).front(), -10.4160, 0.001);
    EXPECT_NEAR(frameOf(clicked, 0).back(), -2.0895, 0.001);
    EXPECT_THAT(frameOf(clicked, 2), Each(FloatNear(silence, 1e-5f)));
}

TEST(AudioMelSpectrogram, CountsFrames) {
    using Padding = AudioMelSpectrogram::PaddingMode;
    AudioMelSpectrogram mel;
    constexpr float sampleBefore = 0;
    EXPECT_EQ(mel.computeFlatTransposed(tone(400), sampleBefore, Padding::prePadded).melLength, 1);
    // 300 samples are too few for a frame, so the result is a frame of padding.
    const auto none = mel.computeFlatTransposed(tone(300), sampleBefore, Padding::prePadded);
    EXPECT_EQ(none.melLength, 0);
    EXPECT_EQ(none.numFrames, 1);
    EXPECT_EQ(none.mel, std::vector<float>(filters));
    // The caller can ask for more frames than there are. These are computed, from silence.
    const auto more =
        mel.computeFlatTransposed(tone(16000), sampleBefore, Padding::center, /*expectedFrameCount=*/120);
    EXPECT_EQ(more.melLength, 120);
    EXPECT_THAT(frameOf(more, 119), Each(FloatNear(silence, 1e-5f)));

    // 101 frames are padded to 104, a multiple of 8. The three new ones aren't computed, but 0.
    AudioMelSpectrogram padded({.padTo = 8});
    const auto byFrame = padded.computeFlatTransposed(tone(16000));
    EXPECT_EQ(byFrame.numFrames, 104);
    EXPECT_THAT(frameOf(byFrame, 101), Each(0));
    const auto byFilter = padded.computeFlat(tone(16000));
    EXPECT_EQ(byFilter.mel[toneFilter * 104 + 50], frameOf(byFrame, 50)[toneFilter]);
    EXPECT_THROW(AudioMelSpectrogram({.winLength = 513}), std::invalid_argument); // `nFFT` is only 512
    EXPECT_THROW(AudioMelSpectrogram({.window = {1, 2}}), std::invalid_argument);
}

TEST(AudioMelSpectrogram, ChunksContinueTheStream) {
    AudioMelSpectrogram mel;
    const auto sound = tone(3200);
    const auto whole = mel.computeFlatTransposed(sound);
    // The emphasis needs the sample before the chunk.
    const auto secondHalf = mel.computeFlatTransposed(std::span(sound).subspan(1600), sound[1599]);
    // The second half begins 10 frames later. Away from the seam, both cover the same samples.
    for (std::size_t i = 0; i < filters; ++i)
        EXPECT_NEAR(frameOf(whole, 10 + 5)[i], frameOf(secondHalf, 5)[i], 1e-4);
}

TEST(AudioMelSpectrogram, SilencesInvalidSamplesAndClipsExtremeOnes) {
    AudioMelSpectrogram mel;
    std::vector<float> cleaned = tone(3200), broken = cleaned;
    broken[100] = NAN;
    cleaned[100] = 0;
    broken[1000] = 1e30f;
    cleaned[1000] = 50; // the limit: 50 times full scale
    broken[3199] = -INFINITY;
    cleaned[3199] = 0;
    EXPECT_EQ(mel.computeFlat(broken, /*lastAudioSample=*/NAN).mel, mel.computeFlat(cleaned).mel);
    EXPECT_THAT(mel.compute(broken).values(), testing::ElementsAreArray(mel.compute(cleaned).values()));
}

TEST(AudioMelSpectrogram, ComputeDoesNotPadTheSound) {
    AudioMelSpectrogram mel({.preemph = 0});
    const auto spectrogram = mel.compute(tone(512));
    EXPECT_EQ(spectrogram.rows(), filters);
    EXPECT_EQ(spectrogram.columns(), 1u);
    EXPECT_TRUE(mel.compute(tone(200)).values().empty());
    const auto& values = spectrogram.values();
    EXPECT_NEAR(*std::max_element(values.begin(), values.end()), spectrogram(toneFilter, 0), 1e-6);
}
