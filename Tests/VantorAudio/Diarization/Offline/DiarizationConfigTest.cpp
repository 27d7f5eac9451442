#include "Platform/Json/Json.h"
#include "VantorAudio/Diarization/DiarizationResult.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

using namespace vantor;

TEST(OfflineDiarizerConfig, ReportsTheFirstInvalidSetting) {
    EXPECT_NO_THROW(OfflineDiarizerConfig{}.validate());
    EXPECT_EQ(OfflineDiarizerConfig{}.samplesPerWindow(), 160000);
    EXPECT_EQ(OfflineDiarizerConfig{}.samplesPerStep(), 32000);

    using Config = OfflineDiarizerConfig;
    const std::vector<std::pair<std::function<void(Config&)>, std::string>> cases{
        {[](Config& c) { c.clustering.threshold = 3, c.segmentation.stepRatio = 0; },
         "Invalid configuration: clustering.threshold must be within (0, 2], got 3.0"},
        {[](Config& c) { c.clustering.threshold = std::nan(""); },
         "Invalid configuration: clustering.threshold must be within (0, 2], got nan"},
        {[](Config& c) { c.clustering.warmStartFb = 0; },
         "Invalid configuration: clustering warm-start Fa/Fb must be positive (Fa=0.07, Fb=0.0)"},
        {[](Config& c) { c.segmentation.stepRatio = 0, c.embedding.batchSize = 0; },
         "Invalid configuration: segmentation.stepRatio must be within (0, 1], got 0.0"},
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
        try {
            config.validate();
            ADD_FAILURE() << "passed: " << message;
        } catch (const OfflineDiarizationError& error) {
            EXPECT_EQ(error.what(), message);
        }
    }
}

TEST(OfflineDiarizerConfig, MapsEachFlatSetting) {
    auto config = OfflineDiarizerConfig::flat({.clusteringThreshold = 1,
                                               .Fa = 2,
                                               .Fb = 3,
                                               .windowDuration = 4,
                                               .sampleRate = 5,
                                               .segmentationStepRatio = 6,
                                               .embeddingBatchSize = 7,
                                               .embeddingExcludeOverlap = false,
                                               .embeddingSkipStrategy = 8.0f,
                                               .minSegmentDuration = 9,
                                               .minGapDuration = 10,
                                               .exclusiveSegments = true,
                                               .speechOnsetThreshold = 11,
                                               .speechOffsetThreshold = 12,
                                               .segmentationMinDurationOn = 13,
                                               .segmentationMinDurationOff = 14,
                                               .maxVBxIterations = 15,
                                               .convergenceTolerance = 16,
                                               .embeddingExportPath = "17"});
    const OfflineDiarizerConfig expected{.segmentation = {4, 5, 13, 14, 6, 11, 12, 32},
                                         .embedding = {7, false, 9, 8.0f},
                                         .clustering = {1, 2, 3, {}, {}, {}, true},
                                         .vbx = {15, 16},
                                         .postProcessing = {10, true},
                                         .zeroVoteReembed = {false, 0.4},
                                         .exportSettings = {"17"}};
    EXPECT_EQ(config, expected);
    EXPECT_EQ(OfflineDiarizerConfig::flat({}), OfflineDiarizerConfig());
    config.minGapDuration() = 0.5;
    EXPECT_EQ(config.postProcessing.minGapDurationSeconds, 0.5);
}

TEST(PipelineTimings, ComputesPercentagesAndTheSlowestStage) {
    const PipelineTimings timings(1, 0, 2, 2, 0, 0);
    EXPECT_EQ(timings.totalInferenceSeconds, 4);
    EXPECT_EQ(timings.totalProcessingSeconds, 5);
    EXPECT_EQ(timings.stagePercentages().at("Segmentation"), 40);
    EXPECT_EQ(timings.bottleneckStage(), "Segmentation");

    const PipelineTimings idle(0, 0, 0, 0, 0, 0);
    EXPECT_TRUE(idle.stagePercentages().empty());
    EXPECT_EQ(idle.bottleneckStage(), "Model Compilation");
}

TEST(PipelineTimings, StoredTotalsAreKept) {
    platform::Json json = PipelineTimings(1, 0, 2, 2, 0, 0).toJson();
    json.set("totalProcessingSeconds", 99);
    EXPECT_EQ(PipelineTimings::fromJson(json).totalProcessingSeconds, 99);

    const ChunkEmbedding embedding{"S1", 3, 1, 0.5, 2.25, {0.1f, -2}, {0.1, 1e-300}};
    const auto stored = platform::Json::parse(embedding.toJson().write());
    EXPECT_EQ(ChunkEmbedding::fromJson(stored), embedding);
    EXPECT_THROW(PipelineTimings::fromJson(stored), platform::JsonError);
}
