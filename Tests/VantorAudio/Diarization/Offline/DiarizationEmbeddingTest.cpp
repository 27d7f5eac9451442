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

/// A recording has 1000 samples per second, and is processed in windows of a second. The segmentation divides
/// a window into ten frames, and the embedding network into 100.
constexpr int windowSamples = 1000, segmentationFrames = 10, embeddingFrames = 100;
constexpr double frameSeconds = 0.1; ///< of the segmentation

/// Which elements of a scripted embedding hold the window's first sample, and the number of frames heard.
constexpr std::size_t placeOfFirstSample = 0, placeOfFrameCount = 1;

/// The filterbank features are the sound itself.
struct ScriptedNetworks {
    OfflineDiarizerConfig config;
    std::vector<std::vector<float>> sounds; ///< what the filterbank got
    std::vector<int> projectionBatches;     ///< how many embeddings each projection got
    int embeddingRuns = 0;

    ScriptedNetworks() {
        config.segmentation.windowDurationSeconds = 1;
        config.segmentation.sampleRate = windowSamples; // per second, and a window lasts one second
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
            makeModel({{"fbank_features", {}}, {"weights", {{1, embeddingFrames}}}}, {{"embedding", {}}},
                      [this](const platform::MLFeatureProvider& input) -> Outputs {
                          const auto output = zeros({1, 256});
                          const auto weights = input.multiArray("weights")->toFloats();
                          output.set(placeOfFirstSample, (*input.multiArray("fbank_features"))[0]);
                          output.set(placeOfFrameCount, platform::sum(weights));
                          ++embeddingRuns;
                          return {{"embedding", output}};
                      });
        const PLDATransform plda(projection(&projectionBatches), {});
        return {fbank, embedding, withProjection ? std::optional(plda) : std::nullopt, config};
    }
};

TEST(WeightInterpolation, KeepsFrameCentresInPlace) {
    // From four frames to two, from two to four, and from one to three.
    EXPECT_THAT(WeightInterpolation(4, 2).interpolate(std::vector<float>{0, 1, 2, 3}),
                ElementsAre(0.5f, 2.5f));
    EXPECT_THAT(WeightInterpolation(2, 4).interpolate(std::vector<float>{0, 1}),
                ElementsAre(0, .25f, .75f, 1));
    EXPECT_THAT(WeightInterpolation(1, 3).interpolate(std::vector<float>{7}), ElementsAre(7, 7, 7));
}

TEST(SilenceAwareFbank, CentresOnTheFramesWithSound) {
    // A frame lasts 25 ms, and there is one every 10 ms. Those from 30, 40 and 50 ms contain the sound.
    std::vector<float> audio(1600, 0);
    audio[800] = 0.1f; // at 50 ms
    const auto silent = SilenceAwareFbank::silentFrames(audio, /*frameCount=*/10);
    EXPECT_THAT(silent, ElementsAre(true, true, true, false, false, false, true, true, true, true));

    const auto features = [] {
        return MLMultiArray::ofFloats({1, 1, 1, 10}, {0, 0, 0, 1, 2, 9, 0, 0, 0, 0});
    };
    const auto centred = features();
    SilenceAwareFbank::recenterOnSignal(centred, MLMultiArray::ofFloats({1, 1, 1600}, audio));
    // The mean of 1, 2 and 9 was subtracted.
    EXPECT_THAT(centred.toFloats(), ElementsAre(-4, -4, -4, -3, -2, 5, -4, -4, -4, -4));

    for (float level : {0.0f, 0.1f}) { // everything or nothing is silent
        const auto unchanged = features();
        SilenceAwareFbank::recenterOnSignal(
            unchanged, MLMultiArray::ofFloats({1, 1, 1600}, std::vector<float>(1600, level)));
        EXPECT_EQ(unchanged.toFloats(), features().toFloats()) << level;
    }
}

TEST(OfflineEmbeddingExtractor, EmbedsEachSpeakerWhoTalksAloneLongEnough) {
    ScriptedNetworks networks;
    // In the first window, the second speaker is never alone. In the last one, the first speaker has less
    // than a fifth of the window.
    const auto speech = windows({{"..#######.", "......###."},
                                 {"..........", "###.......", "...#######"},
                                 {"#.........", "..##......"}},
                                frameSeconds);
    const auto found = networks.extractor().extractEmbeddings(NumberedSamples(2500), speech);
    ASSERT_EQ(found.size(), 4u);
    struct Row {
        int chunk, speaker, startFrame, endFrame; // `endFrame` is the last one
    };
    const std::vector<Row> rows{{0, 0, 2, 5}, {1, 1, 0, 2}, {1, 2, 3, 9}, {2, 1, 2, 3}};
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const auto& [chunk, speaker, startFrame, endFrame] = rows[i];
        EXPECT_EQ(found[i].chunkIndex, chunk) << i;
        EXPECT_EQ(found[i].speakerIndex, speaker) << i;
        EXPECT_EQ(found[i].startFrame, startFrame) << i;
        EXPECT_EQ(found[i].endFrame, endFrame) << i;
        const double windowStart = chunk; // in seconds: a chunk is a window, and lasts one
        EXPECT_NEAR(found[i].startTime, windowStart + frameSeconds * startFrame, 1e-9) << i;
        EXPECT_NEAR(found[i].endTime, windowStart + frameSeconds * (endFrame + 1), 1e-9) << i;
        // The embedding is made of this window's sound, and `rho128` of this embedding.
        EXPECT_EQ(found[i].embedding256[placeOfFirstSample], float(windowSamples * chunk + 1)) << i;
        const int frames = endFrame - startFrame + 1;
        EXPECT_NEAR(found[i].embedding256[placeOfFrameCount], frames * embeddingFrames / segmentationFrames,
                    1)
            << i;
        EXPECT_EQ(found[i].rho128[placeOfFirstSample], found[i].embedding256[placeOfFirstSample]) << i;
    }
    // The last window extends past the end, and is padded with silence.
    EXPECT_EQ(networks.sounds.back()[499], 2500);
    EXPECT_EQ(networks.sounds.back()[500], 0);
}

/// The second speaker is never alone.
const SegmentationOutput overlap = windows({{"######....", "...###...."}}, frameSeconds);

TEST(OfflineEmbeddingExtractor, ListensToOverlapIfASpeakerHardlyTalksAlone) {
    ScriptedNetworks networks;
    networks.config.embedding.minSegmentDurationSeconds = 0.5; // the first speaker has only 0.3 s alone
    const auto found = networks.extractor().extractEmbeddings(NumberedSamples(1000), overlap);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].endFrame, 5) << "the frames with both speakers count, too";
}

TEST(OfflineEmbeddingExtractor, OnRequestEmbedsSpeakersWhoAreNeverAlone) {
    ScriptedNetworks networks;
    networks.config.embedding.excludeOverlap = false;
    const auto found = networks.extractor().extractEmbeddings(NumberedSamples(1000), overlap);
    EXPECT_EQ(found.size(), 2u);
}

/// A mask tells in which frames of a window the speaker talks.
TEST(OfflineEmbeddingExtractor, SimilarMasksShareAnEmbeddingWithinABatch) {
    const auto sixWindows = windows(std::vector(6, std::vector<std::string>{"####......"}), frameSeconds);
    const auto embeddingRuns = [&](std::optional<float> minSimilarity) {
        ScriptedNetworks networks;
        networks.config.embedding.skipStrategy = minSimilarity; // of masks that share an embedding
        const auto found = networks.extractor().extractEmbeddings(NumberedSamples(6000), sixWindows);
        EXPECT_EQ(found.size(), 6u);
        return networks.embeddingRuns - 1; // without the warm-up
    };
    EXPECT_EQ(embeddingRuns(std::nullopt), 6);
    EXPECT_EQ(embeddingRuns(0.9f), 2) << "there are two batches, of four windows and two";
    EXPECT_EQ(embeddingRuns(1.1f), 6) << "not even equal masks are that similar";
}

TEST(OfflineEmbeddingExtractor, ProjectsInBatchesAndDropsWindowsPastTheEnd) {
    ScriptedNetworks networks;
    const auto sevenWindows =
        windows(std::vector(7, std::vector<std::string>{"####......", ".....#####"}), frameSeconds);
    // The recording ends in the fifth window.
    const auto found = networks.extractor().extractEmbeddings(NumberedSamples(4500), sevenWindows);
    EXPECT_EQ(found.size(), 5 * 2u);
    // Each batch is preceded by a warm-up with a single embedding.
    EXPECT_THAT(networks.projectionBatches, ElementsAre(1, 4, 1, 4, 1, 2));
    EXPECT_EQ(networks.sounds.size(), 1 + 5u) << "a warm-up and five windows";
}

TEST(OfflineEmbeddingExtractor, NeedsAProjectionOnceSomebodySpeaks) {
    ScriptedNetworks networks;
    const auto withoutProjection = networks.extractor(/*withProjection=*/false);
    const auto embed = [&](const std::string& speech) {
        return withoutProjection.extractEmbeddings(NumberedSamples(1000), windows({{speech}}, frameSeconds));
    };
    EXPECT_TRUE(embed("..........").empty());
    EXPECT_THROW(embed("####......"), OfflineDiarizationError);
}

TEST(OfflineEmbeddingExtractor, RejectsModelsWithoutTheRequiredNames) {
    // The input should be called "audio".
    const auto model = makeModel({{"sound", {{1, 1, 1000}}}}, {}, [](const auto&) -> Outputs { return {}; });
    EXPECT_THROW(OfflineEmbeddingExtractor(model, model, std::nullopt, {}), OfflineDiarizationError);
}

TEST(PLDATransform, ProjectsThirtyTwoAtATime) {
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
    EXPECT_THAT(batches, ElementsAre(1, 32, 1)); // the first is a warm-up
    for (std::size_t i = 0; i < 33; ++i) EXPECT_EQ(rows[i][0], double(i));
    EXPECT_EQ(plda.transform(embeddings[5]), rows[5]);

    batches.clear();
    EXPECT_TRUE(plda.transform(std::span(embeddings).first(0)).empty());
    embeddings[7].pop_back();
    EXPECT_THROW(plda.transform(embeddings), OfflineDiarizationError);
    EXPECT_TRUE(batches.empty());
}

TEST(PLDATransform, ScoresCompareDirections) {
    const std::vector<double> a(128, 1), opposite(128, -2), zero(128), shorter(127, 1);
    EXPECT_NEAR(PLDATransform::score(a, opposite), -1, 1e-12);
    EXPECT_EQ(PLDATransform::score(a, zero), 0);
    EXPECT_EQ(PLDATransform::score(shorter, shorter), 0); // only vectors with 128 elements have a score
}

TEST(SpanEmbedding, CutsLongSpansIntoNearlyEqualPieces) {
    using Range = OfflineEmbeddingExtractor::SampleRange;
    const auto pieces = [](Range span) {
        return OfflineEmbeddingExtractor::spanPieces(span, /*windowLength=*/160'000);
    };
    EXPECT_THAT(pieces({0, 400'000}),
                ElementsAre(Range(0, 133'333), Range(133'333, 266'666), Range(266'666, 400'000)));
    EXPECT_THAT(pieces({0, 160'000}), ElementsAre(Range(0, 160'000)));
}

TEST(SpanEmbedding, EmbedsSpansOfAnyLength) {
    // Samples 501 to 900 fill the window by repetition. Samples 1001 to 3100 are cut into three pieces of
    // 700, and the result is the mean of their embeddings.
    ScriptedNetworks networks;
    const auto extractor = networks.extractor(/*withProjection=*/false);
    const std::vector<OfflineEmbeddingExtractor::Span> spans{{0.5, 0.9}, {1, 3.1}};
    const auto embeddings = extractor.embedSpans(NumberedSamples(4000), spans);
    ASSERT_EQ(networks.sounds.size(), 1 + 3u);
    EXPECT_EQ(networks.sounds[0][399], 900);
    EXPECT_EQ(networks.sounds[0][400], 501);
    EXPECT_EQ(embeddings[0][placeOfFirstSample], 501);
    EXPECT_EQ(embeddings[0][placeOfFrameCount], embeddingFrames) << "all";
    EXPECT_FLOAT_EQ(embeddings[1][placeOfFirstSample], (1001 + 1701 + 2401) / 3.0f);
    // Unlike `embedSpans`, `embedSpan` uses only the first window of a span.
    EXPECT_EQ(extractor.embedSpan(NumberedSamples(4000), 1, 3.1)[placeOfFirstSample], 1001);
    EXPECT_TRUE(extractor.embedSpans(NumberedSamples(4000), {}).empty());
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
    for (const Row& row : rows)
        EXPECT_THAT(
            [&] {
                OfflineEmbeddingExtractor::sampleRange(row.start, row.end, /*sampleRate=*/16000,
                                                       /*sampleCount=*/160000);
            },
            testing::ThrowsMessage<OfflineDiarizationError>(row.message));
}

} // namespace
