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

constexpr std::int64_t windowLength = 160'000, step = 32'000; ///< in samples: 10 s every 2 s
constexpr std::int64_t frames = 4;                            ///< per window

/// Answers every frame with the same scores, one for each combination of speakers. Records its inputs, the
/// first of which is a warm-up.
struct ScriptedSegmentation {
    std::vector<float> scores;
    bool hasWindowDimension = true;
    std::vector<MLMultiArray> inputs;

    platform::MLModel model() {
        return makeModel({}, {}, [this](const platform::MLFeatureProvider& input) -> Outputs {
            const auto audio = *input.multiArray("audio");
            inputs.push_back(audio.copy());
            const std::int64_t classes = std::ssize(scores);
            const MLMultiArray output =
                hasWindowDimension ? zeros({audio.shape()[0], frames, classes}) : zeros({frames, classes});
            for (std::int64_t i = 0; i < output.count(); ++i) output.set(i, scores[std::size_t(i % classes)]);
            return {{"segments", output}};
        });
    }
};

} // namespace

TEST(OfflineSegmentation, WindowsCoverTheRecordingAndEndInSilence) {
    const std::vector<std::pair<std::int64_t, int>> cases{{1, 1},       {step, 1},     {step + 1, 2},
                                                          {100'000, 4}, {5 * step, 5}, {5 * step + 1, 6}};
    for (const auto& [samples, windows] : cases) {
        ScriptedSegmentation script{{1, 0}};
        const auto output =
            OfflineSegmentationProcessor::process(NumberedSamples(samples), script.model(), {});
        EXPECT_EQ(output.numChunks, windows) << samples;
        EXPECT_EQ(output.chunkOffsets.back(), 2.0 * (windows - 1)) << "a window begins every 2 s";
        EXPECT_EQ(output.frameDuration, 10.0 / frames);

        const MLMultiArray& audio = script.inputs.back();
        EXPECT_EQ(audio.shape(), (MLMultiArray::Shape{windows, 1, windowLength}));
        // Samples are numbered from 1, and each has its number as value.
        const std::int64_t lastWindow = windows - 1, start = step * lastWindow, length = samples - start;
        EXPECT_EQ((audio[{lastWindow, 0, 0}]), start + 1) << "the window's first sample";
        EXPECT_EQ((audio[{lastWindow, 0, length - 1}]), samples) << "the recording's last sample";
        EXPECT_EQ((audio[{lastWindow, 0, windowLength - 1}]), 0) << "silence";
    }
}

TEST(OfflineSegmentation, BatchesHoldThirtyTwoWindows) {
    ScriptedSegmentation script{{1, 0}};
    std::vector<int> delivered;
    const auto output = OfflineSegmentationProcessor::process(
        NumberedSamples(33 * step), script.model(), {}, [&](SegmentationChunk chunk) {
            delivered.push_back(chunk.chunkIndex);
            return chunk.chunkIndex < 2 ? SegmentationChunkContinuation::proceed
                                        : SegmentationChunkContinuation::stop;
        });
    ASSERT_EQ(script.inputs.size(), 1 + 2u) << "a warm-up and two batches";
    EXPECT_EQ(script.inputs[1].shape()[0], 32);
    EXPECT_EQ(script.inputs[2].shape()[0], 1);
    // Returning "stop" ends the delivery, not the work.
    EXPECT_THAT(delivered, ElementsAre(0, 1, 2));
    EXPECT_EQ(output.speakerWeights.size(), 33u);

    // Without a dimension for the windows, only the first window of a batch can be read.
    ScriptedSegmentation flat{.scores = {1, 0}, .hasWindowDimension = false};
    EXPECT_EQ(OfflineSegmentationProcessor::process(NumberedSamples(4 * step), flat.model(), {}).numChunks,
              1);
}

/// The classes stand for nobody, speaker 1, 2, 3, 1 + 2, 1 + 3, 2 + 3, and from then on for all three.
TEST(OfflineSegmentation, TheBestClassDeterminesTheSpeakers) {
    const std::vector<std::pair<std::vector<float>, std::vector<float>>> cases{
        {{0, 0, 3, 0, 0, 3, 0}, {0, 1, 0}},       // the first of two equal scores wins
        {{5, 0, 3, 0, 0, 3, 0}, {0, 0, 0}},       // nobody
        {{0, 0, 0, 0, 0, 1, 0}, {1, 0, 1}},       // 1 + 3
        {{0, 0, 0, 0, 0, 0, 1}, {0, 1, 1}},       // 2 + 3
        {{0, 0, 0, 0, 0, 0, 0, 0, 1}, {1, 1, 1}}, // all three
    };
    for (const auto& [scores, speakers] : cases) {
        ScriptedSegmentation script{scores};
        const auto output = OfflineSegmentationProcessor::process(NumberedSamples(1), script.model(), {});
        const std::size_t frame = 3; // like all others
        EXPECT_THAT(output.speakerWeights[0].row(frame), testing::ElementsAreArray(speakers));
        float total = 0;
        for (float logProb : output.logProbs[0].row(frame)) total += std::exp(logProb);
        EXPECT_NEAR(total, 1, 1e-5);
    }
}

TEST(OfflineSegmentation, ReportsWhyItFailed) {
    const auto failure = [](std::int64_t samples, const platform::MLModel& model) -> std::string {
        try {
            OfflineSegmentationProcessor::process(NumberedSamples(samples), model, {});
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
    EXPECT_EQ(failure(1, ScriptedSegmentation{{0, NAN}}.model()), // has four frames in each window
              "Processing failed: Segmentation model returned NaN for 4 of 4 frames");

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
