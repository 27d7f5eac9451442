#include "Auralex/Audio/AudioEncoder.h"
#include "Auralex/Audio/FeatureExtractor.h"
#include "Auralex/Models/WhisperError.h"
#include "Tests/Auralex/Text/SpeechMini.h"
#include "Tests/Support/Failure.h"

#include <gtest/gtest.h>

using namespace auralex;
using platform::MLFeatureValue;
using platform::MLMultiArray;

TEST(StagesTest, ReadTheirSizesFromTheirNetworks) {
    const auto& model = SpeechMini::shared();
    EXPECT_EQ(model.featureExtractor->melCount(), 80);
    EXPECT_EQ(model.featureExtractor->windowSamples(), 480'000);
    EXPECT_EQ(model.audioEncoder->embedSize(), 128);
    EXPECT_EQ(model.audioEncoder->sequenceLength(), 1500);
}

TEST(StagesTest, ReportWrongInputsAndMissingModels) {
    FeatureExtractor extractor;
    AudioEncoder encoder;
    EXPECT_EQ(extractor.melCount(), std::nullopt);
    EXPECT_EQ(extractor.windowSamples(), std::nullopt);
    EXPECT_EQ(encoder.embedSize(), std::nullopt);
    EXPECT_EQ(encoder.sequenceLength(), std::nullopt);

    const auto failure = test::failure<WhisperError>;
    const MLFeatureValue text(std::string("sound")), array(MLMultiArray::ofFloats({1}, {0}));
    EXPECT_EQ(failure([&] { extractor.logMelSpectrogram(text); }),
              "FeatureExtractor input must be MLMultiArray");
    EXPECT_EQ(failure([&] { encoder.encodeFeatures(text); }), "AudioEncoder input must be MLMultiArray");
    EXPECT_EQ(failure([&] { extractor.logMelSpectrogram(array); }), "Models are unavailable");
    EXPECT_EQ(failure([&] { encoder.encodeFeatures(array); }), "Models are unavailable");
}

TEST(StagesTest, DoNotBeginWhenCancelled) {
    const platform::Cancellation cancellation;
    cancellation.cancel();
    const platform::CancellationScope scope(cancellation);
    // A prediction with an array of this shape would fail with another error.
    const MLFeatureValue array(MLMultiArray::ofFloats({1}, {0}));
    const auto& model = SpeechMini::shared();
    EXPECT_THROW(model.featureExtractor->logMelSpectrogram(array), platform::CancellationError);
    EXPECT_THROW(model.audioEncoder->encodeFeatures(array), platform::CancellationError);
}
