#include "Auralex/Models/DecodingInputs.h"
#include "Auralex/Models/ModelFeatures.h"
#include "Auralex/Models/ModelVariant.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Models/WhisperMLModel.h"
#include "Platform/Models/MLModel.h"
#include "Tests/Support/Resources.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace auralex;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using testing::ElementsAre;

TEST(StageModelsTest, PrewarmingLeavesNoModelAndAFailureChangesNothing) {
    const platform::Path mel = test::resources() / "speech-mini" / "MelSpectrogram.mlmodelc";
    const auto units = platform::MLComputeUnits::cpuOnly;
    WhisperMLModel model;
    model.loadModel(mel, units);
    EXPECT_EQ(model.modelState(), tensyl::ModelState::loaded);
    EXPECT_THROW(model.loadModel(mel.parent_path() / "None.mlmodelc", units), platform::MLModelError);
    EXPECT_EQ(model.modelState(), tensyl::ModelState::loaded);
    model.loadModel(mel, units, /*prewarmMode=*/true);
    EXPECT_EQ(model.modelState(), tensyl::ModelState::unloaded);
}

TEST(StageModelsTest, ResetsDecoderInputs) {
    const MLMultiArray unused({1}, MLMultiArrayDataType::int32);
    DecodingInputs inputs{.initialPrompt = {1},
                          .inputIds = unused,
                          .cacheLength = MLMultiArray::ofInts({1}, {2}),
                          .keyCache = unused,
                          .valueCache = unused,
                          .alignmentWeights = unused,
                          .kvCacheUpdateMask = MLMultiArray::ofInts({1, 4}, {1, 1, 1, 1}),
                          .decoderKeyPaddingMask = MLMultiArray({1, 4}, MLMultiArrayDataType::float16)};
    inputs.reset(/*maxTokenContext=*/3); // leaves the fourth column as it is
    EXPECT_EQ(inputs.cacheLength[0], 0);
    EXPECT_THAT(inputs.kvCacheUpdateMask.toInts(), ElementsAre(1, 0, 0, 1));
    EXPECT_THAT(inputs.decoderKeyPaddingMask.toFloats(), ElementsAre(0, -10'000, -10'000, 0));
}

TEST(StageModelsTest, NamesDecoderFeaturesLikeTheNetwork) {
    std::vector<MLMultiArray> arrays;
    for (int i = 0; i < 7; ++i) arrays.push_back(MLMultiArray::ofInts({1}, {i}));
    const TextDecoderInput input(arrays[0], arrays[1], arrays[2], arrays[3], arrays[4], arrays[5], arrays[6]);
    const char* names[] = {"input_ids",
                           "cache_length",
                           "key_cache",
                           "value_cache",
                           "kv_cache_update_mask",
                           "encoder_output_embeds",
                           "decoder_key_padding_mask"};
    EXPECT_EQ(input.featureNames(), std::set<std::string>(std::begin(names), std::end(names)));
    for (int i = 0; i < 7; ++i) EXPECT_EQ((*input.multiArray(names[i]))[0], i) << names[i];
    EXPECT_EQ(input.featureValue("logits"), std::nullopt);

    const auto given = std::make_shared<platform::MLDictionaryFeatureProvider>(
        std::map<std::string, platform::MLFeatureValue>{{"logits", arrays[3]}});
    const TextDecoderOutput output(given);
    EXPECT_EQ(output.logits()[0], 3);
    EXPECT_FALSE(output.alignment_heads_weights());
    EXPECT_THROW(output.key_cache_updates(), WhisperError);
}

TEST(StageModelsTest, VariantsKnowTheirNames) {
    EXPECT_EQ(description(ModelVariant::largev2), "large-v2");
    EXPECT_TRUE(isMultilingual(ModelVariant::largev2));
    EXPECT_EQ(description(ModelVariant::mediumEn), "medium.en");
    EXPECT_FALSE(isMultilingual(ModelVariant::mediumEn));
    EXPECT_EQ(description(allModelVariants.back()), "large-v3");
}
