#include "Platform/Compute/VectorMath.h"
#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/OfflineEmbeddingExtractor.h"
#include "VantorAudio/Diarization/Offline/SilenceAwareFbank.h"
#include "VantorAudio/Diarization/Offline/WeightInterpolation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace vantor;
using namespace diarizationModels;
using testing::ElementsAre;

namespace {

constexpr int windowSamples = 1000, weightFrames = 100;

/// One-second windows at 1000 Hz. The filterbank features are the sound itself. An embedding holds the first
/// feature, the number of frames that were listened to, and how often the model ran. A projection is the
/// beginning of the embedding.
struct ScriptedNetworks {
    OfflineDiarizerConfig config;
    std::vector<std::vector<float>> sounds;
    std::vector<int> projections;
    int embeddings = 0;

    ScriptedNetworks() {
        config.segmentation.windowDurationSeconds = 1;
        config.segmentation.sampleRate = windowSamples;
        config.embedding.minSegmentDurationSeconds = 0.1;
        config.embedding.batchSize = 4;
    }

    OfflineEmbeddingExtractor extractor(bool withProjection = true) {
        auto fbank = makeModel({{"audio", {{1, 1, windowSamples}}}}, {{"fbank_features", {}}},
                               [this](const platform::MLFeatureProvider& input) -> Outputs {
                                   const auto audio = *input.multiArray("audio");
                                   sounds.push_back(audio.toFloats());
                                   return {{"fbank_features", audio.copy()}};
                               });
        auto embedding =
            makeModel({{"fbank_features", {}}, {"weights", {{1, weightFrames}}}}, {{"embedding", {}}},
                      [this](const platform::MLFeatureProvider& input) -> Outputs {
                          const auto output = zeros({1, 256});
                          const auto weights = input.multiArray("weights")->toFloats();
                          output.set(0, (*input.multiArray("fbank_features"))[0]);
                          output.set(1, platform::sum(weights));
                          output.set(2, ++embeddings);
                          return {{"embedding", output}};
                      });
        PLDATransform plda(makeModel({}, {},
                                     [this](const platform::MLFeatureProvider& input) -> Outputs {
                                         const auto given = *input.multiArray("embeddings");
                                         projections.push_back(int(given.shape()[0]));
                                         const auto rho = zeros({given.shape()[0], 128});
                                         for (std::int64_t i = 0; i < given.shape()[0]; ++i)
                                             for (std::int64_t k = 0; k < 128; ++k)
                                                 rho.set({i, k}, given[{i, k}]);
                                         return {{"rho", rho}};
                                     }),
                           {});
        return {fbank, embedding, withProjection ? std::optional(plda) : std::nullopt, config};
    }
};

/// Parses one letter per frame: 1, 2 or 3 for one speaker, "b" for the first two at once, "." for nobody.
SegmentationOutput windows(const std::vector<std::string>& frames) {
    SegmentationOutput output;
    output.numChunks = int(frames.size());
    output.frameDuration = 1.0 / double(frames.front().size());
    for (std::size_t i = 0; i < frames.size(); ++i) {
        output.chunkOffsets.push_back(double(i));
        platform::Matrix<float> weights(frames[i].size(), 3);
        for (std::size_t frame = 0; frame < frames[i].size(); ++frame) {
            const char who = frames[i][frame];
            if (who == 'b') weights(frame, 0) = weights(frame, 1) = 1;
            if (who >= '1' && who <= '3') weights(frame, std::size_t(who - '1')) = 1;
        }
        output.speakerWeights.push_back(std::move(weights));
    }
    return output;
}

} // namespace

TEST(WeightInterpolation, KeepsFrameCentresInPlace) {
    EXPECT_THAT(WeightInterpolation(4, 2).interpolate(std::vector<float>{0, 1, 2, 3}),
                ElementsAre(0.5f, 2.5f));
    EXPECT_THAT(WeightInterpolation(2, 4).interpolate(std::vector<float>{0, 1}),
                ElementsAre(0, .25f, .75f, 1));
    EXPECT_THAT(WeightInterpolation(1, 3).interpolate(std::vector<float>{7}), ElementsAre(7, 7, 7));
}

TEST(SilenceAwareFbank, CentresOnTheFramesWithSound) {
    std::vector<float> audio(1600, 0);
    audio[800] = 0.1f;
    const auto silent = SilenceAwareFbank::silentFrames(audio, 10);
    EXPECT_THAT(silent, ElementsAre(true, true, true, false, false, false, true, true, true, true));

    const auto features = [] {
        return MLMultiArray::ofFloats({1, 1, 1, 10}, {0, 0, 0, 1, 2, 9, 0, 0, 0, 0});
    };
    const auto centred = features();
    SilenceAwareFbank::recenterOnSignal(centred, MLMultiArray::ofFloats({1, 1, 1600}, audio));
    EXPECT_THAT(centred.toFloats(), ElementsAre(-4, -4, -4, -3, -2, 5, -4, -4, -4, -4));

    for (float level : {0.0f, 0.1f}) {
        const auto unchanged = features();
        SilenceAwareFbank::recenterOnSignal(
            unchanged, MLMultiArray::ofFloats({1, 1, 1600}, std::vector<float>(1600, level)));
        EXPECT_EQ(unchanged.toFloats(), features().toFloats()) << level;
    }
}

TEST(OfflineEmbeddingExtractor, EmbedsEachSpeakerWhoTalksAloneLongEnough) {
    ScriptedNetworks networks;
    const auto found = networks.extractor().extractEmbeddings(
        Ramp(2500), windows({
                        "..1111bbb.", // the second speaker never talks alone
                        "2223333333", // 3 and 7 frames
                        "1.22......", // one frame is under a fifth of the window
                    }));
    ASSERT_EQ(found.size(), 4u);
    struct Row {
        int chunk, speaker, startFrame, endFrame;
        double start, end;
    };
    const std::vector<Row> rows{
        {0, 0, 2, 5, 0.2, 0.6}, {1, 1, 0, 2, 1, 1.3}, {1, 2, 3, 9, 1.3, 2}, {2, 1, 2, 3, 2.2, 2.4}};
    for (std::size_t i = 0; i < rows.size(); ++i) {
        EXPECT_EQ(found[i].chunkIndex, rows[i].chunk) << i;
        EXPECT_EQ(found[i].speakerIndex, rows[i].speaker) << i;
        EXPECT_EQ(found[i].startFrame, rows[i].startFrame) << i;
        EXPECT_EQ(found[i].endFrame, rows[i].endFrame) << i;
        EXPECT_NEAR(found[i].startTime, rows[i].start, 1e-9) << i;
        EXPECT_NEAR(found[i].endTime, rows[i].end, 1e-9) << i;
        EXPECT_EQ(found[i].embedding256[0], float(1000 * rows[i].chunk + 1)) << "another window's sound";
        EXPECT_NEAR(found[i].embedding256[1], 10 * (rows[i].endFrame - rows[i].startFrame + 1), 1) << i;
        EXPECT_EQ(found[i].rho128[0], found[i].embedding256[0]) << "another embedding's projection";
    }
    // The last window extends past the end, and is padded with silence.
    EXPECT_EQ(networks.sounds.back()[499], 2500);
    EXPECT_EQ(networks.sounds.back()[500], 0);
}

TEST(OfflineEmbeddingExtractor, UsesTheFullMaskIfTheCleanOneIsTooShort) {
    ScriptedNetworks networks;
    networks.config.embedding.minSegmentDurationSeconds = 0.5;
    const auto found = networks.extractor().extractEmbeddings(Ramp(1000), windows({"111bbb...."}));
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].endFrame, 5);

    networks.config.embedding.excludeOverlap = false;
    EXPECT_EQ(networks.extractor().extractEmbeddings(Ramp(1000), windows({"111bbb...."})).size(), 2u);
}

TEST(OfflineEmbeddingExtractor, SimilarMasksShareAnEmbeddingWithinABatch) {
    const std::vector<std::string> frames(6, "1111......");
    const auto runs = [&](OfflineDiarizerConfig::EmbeddingSkipStrategy strategy) {
        ScriptedNetworks networks;
        networks.config.embedding.skipStrategy = strategy;
        const auto found = networks.extractor().extractEmbeddings(Ramp(6000), windows(frames));
        EXPECT_EQ(found.size(), 6u);
        return networks.embeddings - 1; // without the warm-up
    };
    EXPECT_EQ(runs({}), 6);
    EXPECT_EQ(runs(0.9f), 2);
    EXPECT_EQ(runs(1.1f), 6);
}

TEST(OfflineEmbeddingExtractor, ProjectsInBatchesAndDropsWindowsPastTheEnd) {
    ScriptedNetworks networks;
    const std::vector<std::string> frames(7, "1111.22222");
    // Two windows are entirely past the end.
    const auto found = networks.extractor().extractEmbeddings(Ramp(4500), windows(frames));
    EXPECT_EQ(found.size(), 10u);
    // Each batch is preceded by a warm-up with a single embedding.
    EXPECT_THAT(networks.projections, ElementsAre(1, 4, 1, 4, 1, 2));
    EXPECT_EQ(networks.sounds.size(), 6u);

    EXPECT_TRUE(networks.extractor(false).extractEmbeddings(Ramp(1000), windows({".........."})).empty());
    EXPECT_THROW(networks.extractor(false).extractEmbeddings(Ramp(1000), windows({"1111......"})),
                 OfflineDiarizationError);
}

TEST(OfflineEmbeddingExtractor, RejectsModelsWithoutTheRequiredNames) {
    const auto model = makeModel({{"sound", {{1, 1, 1000}}}}, {}, [](const auto&) -> Outputs { return {}; });
    EXPECT_THROW(OfflineEmbeddingExtractor(model, model, std::nullopt, {}), OfflineDiarizationError);
}

TEST(PLDATransform, ProjectsThirtyTwoAtATime) {
    ScriptedNetworks networks;
    std::vector<int> batches;
    const PLDATransform plda(makeModel({}, {},
                                       [&](const platform::MLFeatureProvider& input) -> Outputs {
                                           const auto given = *input.multiArray("embeddings");
                                           batches.push_back(int(given.shape()[0]));
                                           const auto rho = zeros({given.shape()[0], 128});
                                           for (std::int64_t i = 0; i < given.shape()[0]; ++i)
                                               rho.set({i, 0}, given[{i, 255}]);
                                           return {{"rho", rho}};
                                       }),
                             {});
    std::vector<std::vector<float>> embeddings(33, std::vector<float>(256));
    for (std::size_t i = 0; i < 33; ++i) embeddings[i][255] = float(i);
    const auto rows = plda.transform(embeddings);
    EXPECT_THAT(batches, ElementsAre(1, 32, 1));
    for (std::size_t i = 0; i < 33; ++i) EXPECT_EQ(rows[i][0], double(i));
    EXPECT_EQ(plda.transform(embeddings[5]), rows[5]);

    batches.clear();
    EXPECT_TRUE(plda.transform(std::span(embeddings).first(0)).empty());
    embeddings[7].pop_back();
    EXPECT_THROW(plda.transform(embeddings), OfflineDiarizationError);
    EXPECT_TRUE(batches.empty());

    const std::vector<double> a(128, 1), opposite(128, -2), zero(128), shorter(127, 1);
    EXPECT_NEAR(PLDATransform::score(a, opposite), -1, 1e-12);
    EXPECT_EQ(PLDATransform::score(a, zero), 0);
    EXPECT_EQ(PLDATransform::score(shorter, shorter), 0);
}

TEST(SpanEmbedding, PiecesAreNearlyEqualAndFilledByRepetition) {
    using Extractor = OfflineEmbeddingExtractor;
    using Range = Extractor::SampleRange;
    EXPECT_THAT(Extractor::spanPieces({0, 400000}, 160000),
                ElementsAre(Range(0, 133333), Range(133333, 266666), Range(266666, 400000)));
    EXPECT_THAT(Extractor::spanPieces({0, 160000}, 160000), ElementsAre(Range(0, 160000)));

    ScriptedNetworks networks;
    const auto extractor = networks.extractor(false);
    const std::vector<Extractor::Span> spans{{0.5, 0.9}, {1, 3.1}};
    const auto embeddings = extractor.embedSpans(Ramp(4000), spans);
    ASSERT_EQ(networks.sounds.size(), 4u);
    EXPECT_EQ(networks.sounds[0][399], 900);
    EXPECT_EQ(networks.sounds[0][400], 501);
    EXPECT_EQ(embeddings[0][0], 501);
    EXPECT_EQ(embeddings[0][1], weightFrames);
    EXPECT_FLOAT_EQ(embeddings[1][0], (1001 + 1701 + 2401) / 3.0f);
    EXPECT_EQ(extractor.embedSpan(Ramp(4000), 1, 3.1)[0], 1001); // only its first window
    EXPECT_TRUE(extractor.embedSpans(Ramp(4000), {}).empty());
}

TEST(SpanEmbedding, ReportsInvalidSpans) {
    struct Row {
        double start, end;
        std::string message;
    };
    const std::vector<Row> rows{
        {0, INFINITY, "Invalid span: span [0.0s, infs) is not finite"},
        {2, 1.5, "Invalid span: span [2.0s, 1.5s) ends before it starts"},
        {10, 11, "Invalid span: span [10.0s, 11.0s) starts after the audio ends (10.0s)"},
        {2.00001, 2.00002, "Processing failed: embedSpan: empty span [2.00001s, 2.00002s)"},
    };
    for (const Row& row : rows) {
        try {
            OfflineEmbeddingExtractor::sampleRange(row.start, row.end, 16000, 160000);
            ADD_FAILURE() << row.message;
        } catch (const OfflineDiarizationError& error) {
            EXPECT_EQ(error.what(), row.message);
        }
    }
}
