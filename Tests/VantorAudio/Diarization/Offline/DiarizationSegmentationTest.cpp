#include "Platform/Tasks/Cancellation.h"
#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"
#include "VantorAudio/Diarization/Offline/OfflineSegmentationProcessor.h"
#include "VantorAudio/Foundation/VDSPOperations.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace vantor;
using namespace diarizationModels;
using testing::ElementsAre;

namespace {

/// Answers every frame with the same scores, and records its inputs.
struct ScriptedSegmentation {
    std::vector<float> scores;
    bool threeDimensions = true;
    std::vector<MLMultiArray> inputs;

    platform::MLModel model() {
        return makeModel({}, {}, [this](const platform::MLFeatureProvider& input) -> Outputs {
            const auto audio = *input.multiArray("audio");
            inputs.push_back(audio.copy());
            const auto windows = threeDimensions ? audio.shape()[0] : 1;
            const auto classes = std::int64_t(scores.size());
            MLMultiArray output = threeDimensions ? zeros({windows, 4, classes}) : zeros({4, classes});
            for (std::int64_t i = 0; i < output.count(); ++i) output.set(i, scores[std::size_t(i % classes)]);
            return {{"segments", output}};
        });
    }
};

} // namespace

TEST(OfflineSegmentation, WindowsCoverTheRecordingAndEndInSilence) {
    const std::vector<std::pair<std::int64_t, int>> cases{{1, 1},      {32000, 1},  {32001, 2},
                                                          {100000, 4}, {160000, 5}, {160001, 6}};
    for (const auto& [samples, windows] : cases) {
        ScriptedSegmentation script{{1, 0}};
        const auto output = OfflineSegmentationProcessor::process(Ramp(samples), script.model(), {});
        EXPECT_EQ(output.numChunks, windows) << samples;
        EXPECT_EQ(output.chunkOffsets.back(), 2.0 * (windows - 1));
        EXPECT_EQ(output.frameDuration, 2.5);

        const MLMultiArray& audio = script.inputs.back(); // the first was the warm-up
        const std::int64_t first = 32000 * (windows - 1), last = samples - first;
        EXPECT_EQ(audio.shape(), (MLMultiArray::Shape{windows, 1, 160000}));
        EXPECT_EQ((audio[{windows - 1, 0, 0}]), first + 1);
        EXPECT_EQ((audio[{windows - 1, 0, last - 1}]), samples);
        EXPECT_EQ((audio[{windows - 1, 0, 159999}]), 0);
    }
}

TEST(OfflineSegmentation, BatchesHoldThirtyTwoWindows) {
    ScriptedSegmentation script{{1, 0}};
    std::vector<int> delivered;
    const auto output = OfflineSegmentationProcessor::process(
        Ramp(33 * 32000), script.model(), {}, [&](SegmentationChunk chunk) {
            delivered.push_back(chunk.chunkIndex);
            return chunk.chunkIndex < 2 ? SegmentationChunkContinuation::proceed
                                        : SegmentationChunkContinuation::stop;
        });
    ASSERT_EQ(script.inputs.size(), 3u);
    EXPECT_EQ(script.inputs[1].shape()[0], 32);
    EXPECT_EQ(script.inputs[2].shape()[0], 1);
    // Returning "stop" ends the delivery, not the work.
    EXPECT_THAT(delivered, ElementsAre(0, 1, 2));
    EXPECT_EQ(output.speakerWeights.size(), 33u);

    // Without a dimension for the windows, only the first window of a batch can be read.
    ScriptedSegmentation flat{{1, 0}, false};
    EXPECT_EQ(OfflineSegmentationProcessor::process(Ramp(4 * 32000), flat.model(), {}).numChunks, 1);
}

TEST(OfflineSegmentation, TheBestClassDeterminesTheSpeakers) {
    const std::vector<std::pair<std::vector<float>, std::vector<float>>> cases{
        {{0, 0, 3, 0, 0, 3, 0}, {0, 1, 0}},       {{5, 0, 3, 0, 0, 3, 0}, {0, 0, 0}},
        {{0, 0, 0, 0, 0, 1, 0}, {1, 0, 1}},       {{0, 0, 0, 0, 0, 0, 1}, {0, 1, 1}},
        {{0, 0, 0, 0, 0, 0, 0, 0, 1}, {1, 1, 1}},
    };
    for (const auto& [scores, speakers] : cases) {
        ScriptedSegmentation script{scores};
        const auto output = OfflineSegmentationProcessor::process(Ramp(1), script.model(), {});
        EXPECT_THAT(output.speakerWeights[0].row(3), testing::ElementsAreArray(speakers));
        float total = 0;
        for (float logProb : output.logProbs[0].row(3)) total += std::exp(logProb);
        EXPECT_NEAR(total, 1, 1e-5);
    }
}

TEST(OfflineSegmentation, ReportsWhyItFailed) {
    const auto failure = [](std::int64_t samples, const platform::MLModel& model) -> std::string {
        try {
            OfflineSegmentationProcessor::process(Ramp(samples), model, {});
        } catch (const OfflineDiarizationError& error) {
            return error.what();
        }
        return "";
    };
    ScriptedSegmentation script{{1, 0}};
    EXPECT_EQ(failure(0, script.model()), "No speech detected in audio");
    EXPECT_TRUE(script.inputs.empty());
    EXPECT_EQ(failure(1, makeModel({}, {},
                                   [](const auto&) -> Outputs {
                                       return {{"a", platform::MLFeatureValue(std::int64_t(1))},
                                               {"b", platform::MLFeatureValue(std::string())}};
                                   })),
              "Processing failed: Segmentation model missing expected multiarray output. Available: "
              "[\"a\", \"b\"]");
    EXPECT_EQ(failure(1, makeModel({}, {},
                                   [](const auto&) -> Outputs {
                                       return {{"x", zeros({1, 2, 3, 4})}};
                                   })),
              "Processing failed: Unexpected segmentation output shape [1, 2, 3, 4]");
    EXPECT_EQ(failure(1, ScriptedSegmentation{{0, NAN}}.model()),
              "Processing failed: Segmentation model returned no numbers for 4 of 4 frames");

    const platform::Cancellation cancelled;
    cancelled.cancel();
    const platform::CancellationScope scope(cancelled);
    EXPECT_THROW(failure(1, script.model()), platform::CancellationError);
}

TEST(VDSPOperations, ComputesLogSumExpAndUnitVectors) {
    EXPECT_FLOAT_EQ(VDSPOperations::logSumExp(std::vector<float>{1000, 1000}), 1000 + std::log(2.0f));
    EXPECT_EQ(VDSPOperations::logSumExp({}), -INFINITY);
    EXPECT_THAT(VDSPOperations::l2Normalize({3, 4}),
                ElementsAre(testing::FloatEq(0.6f), testing::FloatEq(0.8f)));
    EXPECT_THAT(VDSPOperations::l2Normalize({0, 0}), ElementsAre(0, 0));
}
