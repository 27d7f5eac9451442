#include "Platform/Json/Json.h"
#include "VantorAudio/Diarization/DiarizationResult.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

using namespace vantor;

namespace {

const PipelineTimings timings(/*modelCompilation=*/1, /*audioLoading=*/0, /*segmentation=*/2,
                              /*embeddingExtraction=*/2, /*speakerClustering=*/0, /*postProcessing=*/0);

} // namespace

TEST(OfflineDiarizerConfig, ReportsTheFirstInvalidSetting) {
    EXPECT_NO_THROW(OfflineDiarizerConfig{}.validate());
    EXPECT_EQ(OfflineDiarizerConfig{}.samplesPerWindow(), 160000);
    EXPECT_EQ(OfflineDiarizerConfig{}.samplesPerStep(), 32000);

    // The first two cases have two invalid settings each.
    using Config = OfflineDiarizerConfig;
    const std::vector<std::pair<std::function<void(Config&)>, std::string>> cases{
        {[](Config& c) { c.clustering.threshold = 3, c.segmentation.stepRatio = 0; },
         "Invalid configuration: clustering.threshold must be within (0, 2], got 3.0"},
        {[](Config& c) { c.segmentation.stepRatio = 0, c.embedding.batchSize = 0; },
         "Invalid configuration: segmentation.stepRatio must be within (0, 1], got 0.0"},
        {[](Config& c) { c.clustering.threshold = std::nan(""); },
         "Invalid configuration: clustering.threshold must be within (0, 2], got nan"},
        {[](Config& c) { c.clustering.warmStartFb = 0; },
         "Invalid configuration: clustering warm-start Fa/Fb must be positive (Fa=0.07, Fb=0.0)"},
        {[](Config& c) { c.segmentation.windowDurationSeconds = INFINITY; },
         "Invalid configuration: segmentation.windowDurationSeconds must be at most 3600, got inf"},
        {[](Config& c) { c.segmentation.windowDurationSeconds = 1e-6; },
         "Invalid configuration: segmentation.windowDurationSeconds must hold at least one sample, got "
         "1e-06"},
        {[](Config& c) { c.segmentation.batchSize = 33; },
         "Invalid batch size: segmentation.batchSize must be within 1...32 (the segmentation model's batch "
         "range), got 33"},
        {[](Config& c) { c.embedding.batchSize = 0; }, "Invalid batch size: embeddingBatchSize must be > 0"},
        {[](Config& c) { c.zeroVoteReembed.minDurationSeconds = -1; },
         "Invalid configuration: zeroVoteReembed.minDurationSeconds must be >= 0, got -1.0"},
        {[](Config& c) { c.segmentation.speechOffsetThreshold = 0.6f; },
         "Invalid configuration: speechOffsetThreshold must be within [0, speechOnsetThreshold], got 0.6"},
    };
    for (const auto& [change, message] : cases) {
        Config config;
        change(config);
        EXPECT_THAT([&] { config.validate(); }, testing::ThrowsMessage<OfflineDiarizationError>(message));
    }
}

TEST(OfflineDiarizerConfig, MapsEachFlatSetting) {
    // Each setting gets a number of its own, even if it makes no sense.
    OfflineDiarizerConfig::FlatSettings flat;
    OfflineDiarizerConfig nested;
    flat.clusteringThreshold = nested.clustering.threshold = 1;
    flat.Fa = nested.clustering.warmStartFa = 2; // the weight of the evidence
    flat.Fb = nested.clustering.warmStartFb = 3; // the strength of the regularisation
    flat.windowDuration = nested.segmentation.windowDurationSeconds = 4;
    flat.sampleRate = nested.segmentation.sampleRate = 5;
    flat.segmentationStepRatio = nested.segmentation.stepRatio = 6;
    flat.embeddingBatchSize = nested.embedding.batchSize = 7;
    flat.embeddingExcludeOverlap = nested.embedding.excludeOverlap = false;
    flat.embeddingSkipStrategy = nested.embedding.skipStrategy = 8.0f;
    flat.minSegmentDuration = nested.embedding.minSegmentDurationSeconds = 9;
    flat.minGapDuration = nested.postProcessing.minGapDurationSeconds = 10;
    flat.exclusiveSegments = nested.postProcessing.exclusiveSegments = true;
    flat.speechOnsetThreshold = nested.segmentation.speechOnsetThreshold = 11;
    flat.speechOffsetThreshold = nested.segmentation.speechOffsetThreshold = 12;
    flat.segmentationMinDurationOn = nested.segmentation.minDurationOn = 13;
    flat.segmentationMinDurationOff = nested.segmentation.minDurationOff = 14;
    flat.maxVBxIterations = nested.vbx.maxIterations = 15;
    flat.convergenceTolerance = nested.vbx.convergenceTolerance = 16;
    flat.embeddingExportPath = nested.exportSettings.embeddingsPath = "17";
    EXPECT_EQ(OfflineDiarizerConfig::fromFlat(flat), nested);
    EXPECT_EQ(OfflineDiarizerConfig::fromFlat({}), OfflineDiarizerConfig());
    // The flat names are also functions, which return references.
    nested.minGapDuration() = 0.5;
    EXPECT_EQ(nested.postProcessing.minGapDurationSeconds, 0.5);
}

TEST(PipelineTimings, ComputesPercentagesAndTheSlowestStage) {
    EXPECT_EQ(timings.totalInferenceSeconds, 4);
    EXPECT_EQ(timings.totalProcessingSeconds, 5);
    EXPECT_EQ(timings.stagePercentages().at("Segmentation"), 40);
    EXPECT_EQ(timings.bottleneckStage(), "Segmentation") << "the first of two equally slow ones";

    const PipelineTimings idle(0, 0, 0, 0, 0, 0);
    EXPECT_TRUE(idle.stagePercentages().empty());
    EXPECT_EQ(idle.bottleneckStage(), "Model Compilation");
}

TEST(DiarizationResult, TimingsAndEmbeddingsAreReadAsTheyWereStored) {
    platform::Json json = timings.toJson();
    json.set("totalProcessingSeconds", 99); // isn't the sum of the stages
    EXPECT_EQ(PipelineTimings::fromJson(json).totalProcessingSeconds, 99);

    const ChunkEmbedding embedding{"S1", 3, 1, 0.5, 2.25, {0.1f, -2}, {0.1, 1e-300}};
    const auto stored = platform::Json::parse(embedding.toJson().write());
    EXPECT_EQ(ChunkEmbedding::fromJson(stored), embedding);
    EXPECT_THROW(PipelineTimings::fromJson(stored), platform::JsonError);
}
